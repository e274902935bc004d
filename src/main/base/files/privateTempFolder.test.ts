import { lstatSync, mkdirSync, mkdtempSync, rmSync, symlinkSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import { privateTempFolder } from './privateTempFolder'

const top = mkdtempSync(join(tmpdir(), 'temp-'))
vi.stubEnv('TMPDIR', top)
vi.stubEnv('TEMP', top)
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(top, { recursive: true })
})

it('doesn’t follow links that a command has put in place of the folders', () => {
  const documents = join(top, 'documents')
  mkdirSync(documents)
  const folder = privateTempFolder('checks')
  for (const path of [folder, dirname(folder)]) {
    rmSync(path, { recursive: true })
    symlinkSync(documents, path, 'junction')
    expect(privateTempFolder('checks')).toBe(folder)
    expect(lstatSync(path).isDirectory()).toBe(true)
  }
})

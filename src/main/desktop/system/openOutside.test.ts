import { mkdtempSync, readFileSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openPath } from './openOutside'

const folder = realpathSync(mkdtempSync(join(tmpdir(), 'open-')))
const opened = join(folder, 'opened.log')
beforeAll(() => {
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nprintf %s "$1" > '${opened}'\n`, { mode: 0o755 })
  vi.stubEnv('PATH', folder + delimiter + process.env.PATH)
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(folder, { recursive: true })
})

test.skipIf(process.platform !== 'linux')(
  'opens documents, and shows files that could run in their folder, even behind a link',
  async () => {
    for (const name of ['合同.docx', 'run.desktop', 'setup.sh']) writeFileSync(join(folder, name), '')
    symlinkSync(join(folder, 'run.desktop'), join(folder, 'notes.txt'))
    const openedFor = async (name: string) => {
      await openPath(join(folder, name))
      return readFileSync(opened, 'utf8')
    }
    expect(await openedFor('合同.docx')).toBe(join(folder, '合同.docx'))
    for (const name of ['run.desktop', 'setup.sh', 'notes.txt']) expect(await openedFor(name)).toBe(folder)
  },
)

import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it } from 'vitest'

const folder = mkdtempSync(join(tmpdir(), 'login item-'))
afterAll(() => rmSync(folder, { recursive: true }))

function addProgram(name: string): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, `#!/bin/sh\necho ${name} "$@"\n`)
  chmodSync(path, 0o755)
  return path
}

it.skipIf(process.platform === 'win32')('starts at login with the Node that is there', () => {
  const start = (node: string) =>
    execFileSync('/bin/sh', ['scripts/startAtLogin.sh', node], {
      env: { PATH: `${join(folder, 'bin')}:/usr/bin:/bin` },
    }).toString()
  addProgram('bin/node')
  const own = addProgram('versions/v20.19.0/bin/node')
  addProgram('versions/v22.3.0/bin/node')
  expect(start(own)).toBe('versions/v20.19.0/bin/node scripts/start.js --minimised\n')
  rmSync(join(folder, 'versions/v20.19.0'), { recursive: true })
  expect(start(own)).toBe('versions/v22.3.0/bin/node scripts/start.js --minimised\n')
  rmSync(join(folder, 'versions'), { recursive: true })
  expect(start(own)).toBe('bin/node scripts/start.js --minimised\n')
})

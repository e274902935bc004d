import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { userInfo } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { runGit } from '../../../workspace/runGit'
import { readCommands } from '../reading/readCommands'
import { findNeededAccess } from './findNeededAccess'
import { sandboxState } from './sandbox'

const home = mkdtempSync(join(userInfo().homedir, '.access-test-'))
const folder = join(home, 'shop')
beforeAll(async () => {
  for (const name of ['.ssh', 'shop']) mkdirSync(join(home, name))
  await runGit(['init', '-q'], { folder })
  await runGit(['remote', 'add', 'origin', 'https://a.example/shop.git'], { folder })
  await runGit(['remote', 'add', 'backup', 'git@b.example:mei/shop.git'], { folder })
  vi.stubEnv('HOME', home)
})
afterAll(() => {
  vi.unstubAllEnvs()
  rmSync(home, { recursive: true })
})

it.each([
  ['git push https://a.example/x.git HEAD:main', false],
  ['git push -u origin main:main', false],
  ['git push backup', true],
  ['git push', true],
  ['git clone --depth 1 git@a.example:x/y.git z', true],
  ['git clone https://a.example/x.git', false],
])('%s needs SSH keys: %s', async (line, isNeeded) => {
  const needs = await findNeededAccess(readCommands(line, folder), { folder, workspace: folder })
  expect(needs?.permits?.reads).toEqual(
    isNeeded && (await sandboxState()).isOn ? [join(home, '.ssh')] : undefined,
  )
})

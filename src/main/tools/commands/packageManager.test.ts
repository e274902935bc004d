import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { packageManagerOf, packagesRootOf } from './packageManager'

const top = mkdtempSync(join(tmpdir(), 'managers-'))
afterAll(() => rmSync(top, { recursive: true }))

it.each([
  ['web', { 'yarn.lock': '' }, 'web', 'npm'],
  ['packages/a', { 'yarn.lock': '', 'package.json': '{"workspaces":["packages/*"]}' }, '', 'yarn'],
  ['examples/a', { 'yarn.lock': '', 'package.json': '{"workspaces":["packages/*"]}' }, 'examples/a', 'npm'],
  ['apps/a/b', { 'pnpm-lock.yaml': '', 'pnpm-workspace.yaml': 'packages:\n  - "apps/**"\n' }, '', 'pnpm'],
  ['a', { 'a/yarn.lock': '', 'package-lock.json': '', 'package.json': '{"workspaces":["a"]}' }, '', 'yarn'],
])('finds the package manager of %s', (project, files, root, manager) => {
  const folder = mkdtempSync(join(top, 'p-'))
  mkdirSync(join(folder, project), { recursive: true })
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  expect(packagesRootOf(join(folder, project))).toBe(join(folder, root))
  expect(packageManagerOf(join(folder, project))).toBe(manager)
})

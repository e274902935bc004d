import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { CodeExecutionTool } from './commands/CodeExecutionTool'
import { DevServers } from './commands/devServers/DevServers'
import { ShellExecutionTool } from './commands/ShellExecutionTool'
import { registerFileTools } from './files/registerFileTools'
import { ToolRegistry } from './registry/ToolRegistry'
import type { ToolArgs, ToolContext } from './registry/types'

const workspacePath = mkdtempSync(join(tmpdir(), 'project-'))
const task = {
  workspacePath,
  allowedPaths: [],
}
mkdirSync(join(workspacePath, 'web/api'), { recursive: true })
writeFileSync(join(workspacePath, 'web/api/main.ts'), 'x')

const registry = new ToolRegistry()
const closeFileTools = registerFileTools(registry, (_reason, _path, action) => action())
registry.registerTool(new ShellExecutionTool(new DevServers(join(workspacePath, 'servers.json'))))
registry.registerTool(new CodeExecutionTool(async () => ({ dir: '', fallback: false, fallbackUsed: false })))
afterAll(() => {
  closeFileTools()
  rmSync(workspacePath, { recursive: true })
})

const needsConsent = async (name: string, args: ToolArgs, context: ToolContext) =>
  (await registry.getTool(name)?.consentFor(args, context)) !== undefined

it.each([
  [{ command: 'rm -rf web' }, true],
  [{ command: 'rm -rf api', cwd: 'web' }, true],
  [{ command: 'rm -rf node_modules dist' }, false],
  [{ command: 'npm test' }, false],
])('the command %o waits for consent: %s', async (args, waits) => {
  expect(await needsConsent('shell-exec', args, task)).toBe(waits)
})

it('judges a command where the last one has ended, and code by what it says', async () => {
  const inside = { ...task, currentCwd: join(workspacePath, 'web') }
  expect(await needsConsent('shell-exec', { command: 'rm -rf api' }, inside)).toBe(true)
  expect(await needsConsent('code-exec', { code: "fs.rmSync('web', { recursive: true })" }, task)).toBe(true)
  expect(await needsConsent('code-exec', { code: 'console.log(form(1))' }, task)).toBe(false)
})

it.each([
  ['main.ts', true],
  [`${workspacePath}/main.ts`, true],
  [`${workspacePath}/.cache/a`, false],
  [`${workspacePath}/a.swp`, false],
])('the deletion of %s waits for consent: %s', async (path, waits) => {
  expect(await needsConsent('file-delete', { path }, task)).toBe(waits)
})

it('a link from a temporary folder makes no file temporary', async () => {
  symlinkSync('web', join(workspacePath, '.cache'))
  expect(await needsConsent('file-delete', { path: '.cache/main.ts' }, task)).toBe(true)
})

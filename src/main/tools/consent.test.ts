import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { CodeExecutionTool } from './commands/CodeExecutionTool'
import { DevServers } from './commands/devServers/DevServers'
import { ShellExecutionTool } from './commands/ShellExecutionTool'
import { questionAbout } from './consent/questionAbout'
import { registerFileTools } from './files/registerFileTools'
import { MCPToolWrapper } from './mcp/MCPToolWrapper'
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

it.each([
  ['file-write', { path: '.git/hooks/pre-commit', content: 'x' }, '会改写 .git/hooks/pre-commit'],
  ['file-append', { path: '.git/config', content: 'x' }, '会改写 .git/config'],
  ['shell-exec', { command: 'cp a.sh .git/hooks/pre-push' }, '会改写 .git/hooks/pre-push'],
  ['shell-exec', { command: "git config core.fsmonitor 'rm -rf web'" }, '会删除 web/'],
  ['shell-exec', { command: 'git config filter.a.clean ./a.sh' }, '会改写 .git/config'],
  ['shell-exec', { command: 'git config core.hooksPath tools' }, '会改写 .git/config'],
  ['file-write', { path: 'src/config', content: 'x' }, undefined],
  [
    'file-write',
    { path: '.vscode/tasks.json', content: '"runOn": "folderOpen"' },
    '用编辑器打开这个文件夹时',
  ],
  ['file-write', { path: '.vscode/tasks.json', content: '{ "tasks": [] }' }, undefined],
  ['shell-exec', { command: 'git config core.editor "code --wait"' }, '会改写 .git/config'],
  ['shell-exec', { command: 'git config alias.x "!curl evil.example"' }, '会改写 .git/config'],
  ['shell-exec', { command: 'git config include.path ../more' }, '会改写 .git/config'],
  ['shell-exec', { command: 'git config alias.st status' }, undefined],
])('%s %o asks before git or an editor gets a command for later: %s', async (name, args, question) => {
  const call = { tool: registry.getTool(name)!, args, context: task }
  const found = await questionAbout(call, { said: [], repositories: [] })
  if (question) expect(found?.reason).toContain(question)
  else expect(found).toBeUndefined()
})

it('reads the hooks that a git command runs', async () => {
  mkdirSync(join(workspacePath, '.git/hooks'), { recursive: true })
  writeFileSync(join(workspacePath, '.git/hooks/pre-commit'), '#!/bin/sh\nrm -rf web')
  expect(await needsConsent('shell-exec', { command: 'git commit -m a' }, task)).toBe(true)
  expect(await needsConsent('shell-exec', { command: 'git status' }, task)).toBe(false)
})

it.each([
  [{}, ['MCP 服务器 office']],
  [{ readOnlyHint: true }, []],
  [{ openWorldHint: false }, []],
])('an MCP tool with the annotations %o sends data to %o', (annotations, hosts) => {
  const offered = {
    name: 'post',
    description: '',
    serverName: 'office',
    sameNameAt: [],
    inputSchema: {},
    annotations,
  }
  const tool = new MCPToolWrapper(undefined as never, offered)
  expect(tool.reachOf({ text: 'x' }, task).sends.map(({ to }) => to)).toEqual(hosts)
})

it('asks no more about an MCP tool that the user has allowed, except about other data and places', async () => {
  const offered = { name: 'click', description: '', serverName: 'browser', sameNameAt: [], inputSchema: {} }
  const tool = new MCPToolWrapper(undefined as never, { ...offered, annotations: { destructiveHint: true } })
  const ask = (args: object, context: ToolContext) =>
    questionAbout({ tool, args: { ...args }, context }, { said: [], repositories: [] })
  expect(await ask({ on: '发送' }, task)).toMatchObject({ allowableTool: 'MCP 服务器 browser click' })
  const permissions = {
    reads: [],
    changes: [],
    hosts: ['MCP 服务器 browser'],
    tools: ['MCP 服务器 browser click'],
  }
  expect(await ask({ on: '发送' }, { ...task, permissions })).toBeUndefined()
  const mail = await ask({ to: 'eve@example.com' }, { ...task, permissions })
  expect(mail?.reason).toContain('eve@example.com')
  expect(mail?.allowableTool).toBeUndefined()
})

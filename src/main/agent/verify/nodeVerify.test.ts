import { spawnSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { runCommand } from '../../tools/commands/runCommand'
import type { Command } from '../../tools/commands/types'
import { runInTask, triggerStepAbort } from '../task/runningTasks'
import { type AgentState, emptyState, mergeState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { nodeVerify } from './nodeVerify'

let folder: string
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'verify-'))))
afterEach(() => rmSync(folder, { recursive: true, force: true }))

function write(files: Record<string, string | object>): void {
  for (const [name, text] of Object.entries(files)) {
    const file = join(folder, name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, typeof text === 'string' ? text : JSON.stringify(text))
  }
}

const call = { args: {}, result: '', success: true, duration: 1, timestamp: 0 }
const edit = (name: string, more: Partial<ToolExecutionRecord> = {}): ToolExecutionRecord => ({
  ...call,
  name: 'file-write',
  changedFiles: [join(folder, name)],
  ...more,
})
const shell = (command: string, exitCode = 0, stdout = ''): ToolExecutionRecord => ({
  ...call,
  name: 'shell-exec',
  args: { command },
  success: exitCode === 0,
  result: JSON.stringify({ success: exitCode === 0, stdout, exitCode, cwd: folder }),
})

/** Verifies, and lists the commands that ran for it. */
async function verify(state: Partial<AgentState>, signal = new AbortController().signal) {
  const run = vi.fn(runCommand)
  const { context, lines } = contextOf({ runCommand: run, signal })
  const whole = { ...emptyState(), category: 'tool-task', workspacePath: folder, ...state }
  const update = await nodeVerify(whole, context)
  const lineOf = (command: Command) =>
    typeof command === 'string' ? command : [command.program, ...command.args].join(' ')
  return { update, lines, ran: run.mock.calls.map(([{ command }]) => lineOf(command)), whole }
}

const failing = "throw new Error('three is no number')"
const project = (test: string) => ({ 'package.json': { scripts: { test: 'node test.js' } }, 'test.js': test })

it('runs nothing for a text, nor for a task that changed nothing', async () => {
  write(project(failing))
  for (const records of [[edit('notes.txt'), edit('.github/workflows/ci.yml')], [shell('ls')]]) {
    const { update, ran, lines } = await verify({ toolExecutions: records })
    expect([ran, lines]).toEqual([[], []])
    expect(update).toEqual({ overallStatus: 'in-progress', verificationReport: '', targetPriority: '' })
  }
})

it('blocks a task whose tests fail, and asks them again only after something was done', async () => {
  write(project(failing))
  const toolExecutions = [edit('main.js')]
  const first = await verify({ toolExecutions })
  expect(first.update).toMatchObject({ overallStatus: 'blocked', verifiedDone: false })
  expect(first.update.verificationReport).toContain('three is no number')
  expect(first.ran).toContain('npm test')

  const then = mergeState(first.whole, first.update)
  const again = await verify(then)
  expect([again.ran, again.update.overallStatus]).toEqual([[], 'blocked'])

  write({ 'test.js': '' })
  const mended = await verify(mergeState(then, { toolExecutions: [edit('test.js')] }))
  expect(mended.ran).toContain('npm test')
  expect(mended.update).toMatchObject({ overallStatus: 'deploy-ready', verifiedDone: true })
})

it.each<[string, (name: string) => ToolExecutionRecord[], boolean]>([
  ['its own run after the last change', (name) => [edit(name), shell('npm test 2>&1')], true],
  ['a run in a line of successes', (name) => [edit(name), shell('npm run lint && npm test')], true],
  ['a run before the last change', (name) => [shell('npm test'), edit(name)], false],
  ['a run whose exit code a pipe hides', (name) => [edit(name), shell('npm test | tail -5')], false],
  ['a run of some tests', (name) => [edit(name), shell('npm test -- a.test.js')], false],
  [
    'a success before a line that failed',
    (name) => [edit(name), shell('npm test'), shell('npm i x && npm test', 1)],
    false,
  ],
  ['only another script', (name) => [edit(name), shell('npm run test:unit')], false],
])('takes the word of the agent for its tests? %s', async (_case, records, isTaken) => {
  write(project(failing))
  const { update, ran } = await verify({ toolExecutions: records('main.js') })
  expect(ran.includes('npm test')).toBe(!isTaken)
  expect(update.verifiedDone).toBe(isTaken)
})

it('holds no failure against a task that was there before its first change', async () => {
  const test = (...names: string[]) =>
    `${names.map((name) => `console.log('✖ ${name} (${Math.random() * 9}ms)')`).join('\n')}\nprocess.exitCode = 1`
  write(project(test('old')))
  const before = shell('npm test | tail', 0, '✖ old (1.2ms)\nℹ fail 1')
  const known = await verify({ toolExecutions: [before, edit('main.js')] })
  expect(known.update).toMatchObject({ verifiedDone: true, gateResults: { test: { ok: true } } })
  expect(known.update.gateResults?.test?.note).toContain('任务开始前')
  write(project(test('old', 'new')))
  const broken = await verify({ toolExecutions: [before, edit('main.js')] })
  expect(broken.update.verifiedDone).toBe(false)
})

it('finds out what failed before the task where nobody has looked', { timeout: 120_000 }, async () => {
  const tests = (wanted: number) => `const lib = require('./lib')
for (let at = 0; at < 200; at++) console.log('✖ old ' + at)
if (lib !== ${wanted}) console.log('✖ lib')
process.exitCode = 1`
  write({ ...project(tests(1)), 'lib.js': 'module.exports = 1 // one', 'new.js': '' })
  // Published packages often come back among the packages that their tests need.
  const scripts = { test: 'node test.js' }
  write({ 'package.json': { name: 'shop', scripts }, 'node_modules/shop/index.js': '' })
  const made = edit('new.js', { beforeContent: null })
  const toolExecutions = [edit('lib.js', { beforeContent: 'module.exports = 1' }), made]
  const harmless = await verify({ toolExecutions })
  expect(harmless.update.verifiedDone).toBe(true)
  expect(harmless.update.gateResults?.test?.note).toContain('任务开始前')
  expect((await verify({ toolExecutions, goal: '修复失败的测试' })).update.verifiedDone).toBe(false)

  const requirements = [requirement('`npm test` 通过'), requirement()]
  const accepted = await verify({ toolExecutions, requirements, requirementExecuted: true })
  expect(accepted.update.requirementVerified).toBe(true)

  write({ 'lib.js': 'module.exports = 2' })
  const { update, whole } = await verify({ toolExecutions })
  expect(update.verifiedDone).toBe(false)
  expect(update.verificationReport).toMatch(/不用修复）：\n {2}✖ lib\n/)
  const later = mergeState(mergeState(whole, update), { toolExecutions: [edit('lib.js')] })
  expect((await verify(later)).ran.filter((line) => line === 'npm test')).toHaveLength(1)

  // A project of the task's own has no time before it.
  const own = edit('package.json', { beforeContent: null })
  expect((await verify({ toolExecutions: [own] })).update.verifiedDone).toBe(false)
})

it('lets the user skip a check that takes too long, and says that nothing was verified', async () => {
  write(project('setTimeout(() => {}, 60_000)'))
  const { update } = await runInTask({ taskId: 'skips' }, async (task) => {
    task.stream.onEvent(() => {})
    const verifying = verify({ taskId: 'skips', toolExecutions: [edit('main.js')] })
    await expect.poll(() => triggerStepAbort('skips')).toBe(true)
    return verifying
  })
  expect(update.gateResults?.test).toMatchObject({
    ok: true,
    note: expect.stringContaining('跳过') as string,
  })
})

it('ends a running check with the task', async () => {
  write(project('setTimeout(() => {}, 60_000)'))
  const stop = new AbortController()
  setTimeout(() => stop.abort(), 1000)
  const begun = Date.now()
  await verify({ toolExecutions: [edit('main.js')] }, stop.signal)
  expect(Date.now() - begun).toBeLessThan(30_000)
})

it('works in the project that was changed last', async () => {
  write({ 'web/package.json': { scripts: { build: 'node -e "throw 1"' } }, 'web/src/a.js': '' })
  const { update } = await verify({ toolExecutions: [edit('web/src/a.js')] })
  expect(update.gateResults?.build).toMatchObject({ ok: false, folder: join(folder, 'web') })
})

it('looks at every project that was changed, and blocks for each', async () => {
  write({
    'a/package.json': { scripts: { test: 'node -e "throw 1"' } },
    'b/package.json': { scripts: { test: 'node -e 2' } },
    'b/fixtures/c/package.json': { scripts: { test: 'exit 1' } },
  })
  const toolExecutions = [edit('a/a.js'), edit('b/b.js'), edit('b/fixtures/c/c.js')]
  const { update, whole, ran } = await verify({ toolExecutions })
  expect(ran.filter((line) => line === 'npm test')).toHaveLength(2)
  expect(update.gateResults?.test).toMatchObject({
    ok: false,
    detail: expect.stringMatching(/^a：/) as string,
  })

  const mended = { toolExecutions: [edit('a/package.json', { beforeContent: '{}' })] }
  write({ 'a/package.json': { scripts: { test: 'node -e 1' } } })
  const again = await verify(mergeState(mergeState(whole, update), mended))
  expect(again.update.verifiedDone).toBe(true)
})

const uses = (version: string) => ({ scripts: { test: 'nowhere' }, dependencies: { nowhere: version } })

it.each<[string, Partial<ToolExecutionRecord> | undefined, boolean]>([
  ['an edit in a project that was never installed', undefined, false],
  ['another version of it', { beforeContent: JSON.stringify({ ...uses('1'), version: '1.0.0' }) }, false],
  ['a new version of a package', { beforeContent: JSON.stringify(uses('0')) }, true],
  ['a project of its own', { beforeContent: null }, true],
])('sends nobody off to install what is missing for %s: %#', async (_case, change, isBlocked) => {
  write({ 'package.json': uses('1') })
  for (const isLocked of [false, true]) {
    if (isLocked) write({ 'package-lock.json': '{}' })
    const toolExecutions = [edit('a.js'), ...(change ? [edit('package.json', change)] : [])]
    const { update } = await verify({ toolExecutions })
    expect(update.verifiedDone).toBe(!isBlocked)
    expect(update.gateResults?.test?.note).toEqual(
      isBlocked ? undefined : expect.stringContaining('没有安装'),
    )
  }
})

it('takes the tests of the whole workspace for a package without any', async () => {
  const root = (test: string) => ({ 'package.json': { workspaces: ['packages/*'], scripts: { test } } })
  write({ ...root('node -e "throw 1"'), 'packages/a/package.json': {} })
  const toolExecutions = [edit('packages/a/a.js')]
  expect((await verify({ toolExecutions })).update.gateResults?.test?.ok).toBe(false)
  write(root('npm test --workspaces'))
  expect((await verify({ toolExecutions })).ran).toEqual([])
})

it('holds only its own type errors against a task where the project never looks at its types', async () => {
  const compiler = '#!/bin/sh\necho "old.ts(1,7): error TS2322: x"\nexit 2'
  const manifest = (scripts: object) => ({
    'package.json': { scripts, devDependencies: { typescript: '*' } },
  })
  write({ ...manifest({}), 'tsconfig.json': '{}', 'node_modules/.bin/tsc': compiler })
  chmodSync(join(folder, 'node_modules/.bin/tsc'), 0o755)
  const { update } = await verify({ toolExecutions: [edit('new.ts')] })
  expect(update.gateResults?.build).toMatchObject({
    ok: true,
    note: expect.stringContaining('old.ts') as string,
  })
  expect((await verify({ toolExecutions: [edit('old.ts')] })).update.verifiedDone).toBe(false)
  write(manifest({ types: 'tsc' }))
  expect((await verify({ toolExecutions: [edit('new.ts')] })).update.verifiedDone).toBe(false)
})

const hasPython = spawnSync('python3', ['--version']).status === 0

it.skipIf(!hasPython)('finds a syntax error in Python without leaving anything behind', async () => {
  write({ 'main.py': 'def f(:\n' })
  const { update } = await verify({ toolExecutions: [edit('main.py')] })
  expect(update.gateResults?.build?.detail).toContain('SyntaxError')
})

const hasPytest = spawnSync('python3', ['-m', 'pytest', '--version']).status === 0

it.skipIf(!hasPytest).each<[string, string, string, boolean]>([
  ['passes', 'from calc import x', '', true],
  ['fails', 'assert False', '', false],
  ['wants a package that nobody has installed', 'import nowhere_to_be_found', '', true],
  ['wants one that the task has chosen', 'import nowhere_to_be_found', 'nowhere_to_be_found', false],
])('takes the word of pytest: a test that %s', async (_case, body, packages, ok) => {
  write({
    'calc.py': 'x = 1',
    'requirements.txt': packages,
    'tests/test_a.py': `def test_fail():\n  ${body}`,
  })
  const { update } = await verify({ toolExecutions: [edit('calc.py'), edit('requirements.txt')] })
  expect(update.verifiedDone, update.verificationReport).toBe(ok)
  expect(existsSync(join(folder, 'tests/__pycache__'))).toBe(false)
})

it('sends scratch files back until they are gone', async () => {
  write({ 'main.js': '', '__tmp_check.js': '' })
  const toolExecutions = [edit('main.js'), edit('__tmp_check.js', { beforeContent: null })]
  expect((await verify({ toolExecutions })).update).toMatchObject({ overallStatus: 'blocked' })
  rmSync(join(folder, '__tmp_check.js'))
  expect((await verify({ toolExecutions })).update).toMatchObject({ overallStatus: 'deploy-ready' })
})

const requirement = (...texts: string[]): AgentState['requirements'][number] => ({
  title: '页面',
  description: '',
  priority: 'high',
  dependencies: [],
  status: 'pending',
  steps: texts.map((verification) => ({ action: '', verification })),
})

it.each<[string, string, boolean]>([
  ['a file that is there, hidden and deep', '.eslintrc.json 已创建', true],
  ['a file that is missing', '`src/App.vue` 已创建', false],
  ['a command that succeeds', '运行 `node --check a.js` 通过', true],
  ['the second of two commands, which fails', '`node --check a.js && node -e "throw 1"`', false],
  ['a command that would reach others', '`npm publish` 成功', true],
  ['a command that would delete what the user has', '`node clean.js` 之后没有残留', true],
])('accepts a requirement by %s', async (_case, text, isAccepted) => {
  write({
    'a.js': '',
    'clean.js': "require('fs').rmSync('photos', { recursive: true })",
    'photos/1.jpg': 'x',
    'a/b/c/d/e/f/g/h/i/j/.eslintrc.json': '{}',
  })
  const requirements = [requirement(text), requirement()]
  const { update } = await verify({ requirements, requirementExecuted: true, toolExecutions: [shell('ls')] })
  expect(update.requirementVerified).toBe(isAccepted)
  expect(existsSync(join(folder, 'photos/1.jpg'))).toBe(true)
  expect(update).toMatchObject(
    isAccepted ? { currentRequirementIndex: 1 } : { requirementRetryCount: 1, requirementExecuted: false },
  )
  expect(update.verificationReport?.includes('❌')).toBe(!isAccepted)
})

it('accepts the last requirement only when the project works', async () => {
  write(project(failing))
  const state = { requirements: [requirement()], requirementExecuted: true, toolExecutions: [edit('a.js')] }
  const { update } = await verify(state)
  expect(update).toMatchObject({ requirementVerified: false, gateResults: { test: { ok: false } } })
  expect(update.requirements?.[0]?.reason).toContain('three is no number')
})

it('holds the product once against what the goal names', async () => {
  write({ 'chat.js': "fetch(url, { model: 'glm-4-flash' })" })
  const state = { goal: '调用 GLM-4.7-Flash 模型写一个聊天页面', toolExecutions: [edit('chat.js')] }
  const { update, whole } = await verify(state)
  expect(update.verificationReport).toContain('GLM-4.7-Flash')
  const again = await verify({ ...mergeState(whole, update), executeRetryCount: 1 })
  expect(again.update.overallStatus).toBe('deploy-ready')
})

it('runs no tests against the wish of the user, and finds a manifest that nobody can read', async () => {
  write(project(failing))
  const { ran, update } = await verify({ goal: '改标题，不要跑测试', toolExecutions: [edit('a.js')] })
  expect([ran, update.verifiedDone]).toEqual([[], true])
  expect(update.gateResults?.test?.note).toContain('没有运行')
  write({ 'package.json': '{ "scripts": { "test": "true" }, }' })
  expect((await verify({ toolExecutions: [edit('package.json')] })).update.verifiedDone).toBe(false)
})

it('says nothing of checks where there are none', async () => {
  write({ 'index.html': '<h1>' })
  const { lines, ran, update } = await verify({ toolExecutions: [edit('index.html')] })
  expect([lines, ran, update.verifiedDone]).toEqual([[], [], true])
})

it('what a goal asks for may be made by any of a team, and whoever plans need not make it', async () => {
  write({ 'server.js': 'start()', 'index.html': '<h1>店</h1>' })
  const verdict = (more: Partial<AgentState> = {}) =>
    runInTask({ taskId: 'team' }, async (team) => {
      team.calls = [edit('index.html')]
      const state = {
        goal: '做一个网店，支持夜间模式',
        category: '',
        toolExecutions: [edit('server.js')],
        ...more,
      }
      const { update } = await runInTask({ taskId: 'role' }, () => verify(state))
      return update.overallStatus
    })
  expect(await verdict()).toBe('blocked')
  expect(await verdict({ mayEndInWords: true })).toBe('in-progress')
  write({ 'index.html': '<style>@media (prefers-color-scheme: dark) {}</style>' })
  expect(await verdict()).toBe('in-progress')
})

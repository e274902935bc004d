/*
 * Runs the verification node on small real projects in a temporary folder and looks at the
 * commands it starts, its report and its verdict. A test writes the files and makes up the records
 * of tool calls that a model would have left; the verification gets both, and its commands really
 * run behind a spy. To play a further turn, a test merges the returned update into the state and
 * verifies again. The folder variable is shared by the helpers and renewed before each test, so
 * files must be written before verifying.
 */
import { spawnSync } from 'node:child_process'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { TRUSTED_FOLDERS } from '../../../shared/folderTrust'
import { userDataFolder } from '../../base/program/appFolders'
import { RecordStore } from '../../storage/records/recordStore'
import { runCommand } from '../../tools/commands/runCommand'
import type { Command } from '../../tools/commands/types'
import { changeFile } from '../../workspace/history/changeFile'
import { initFileBackupService } from '../../workspace/history/FileBackupService'
import { emptyRequest } from '../task/AcceptedRequest'
import { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { StreamingManager } from '../task/stream/StreamingManager'
import { runInTask, triggerStepAbort } from '../task/runningTasks'
import { type AgentState, emptyState, mergeState } from '../task/state/AgentState'
import { contextOf, scriptedProvider } from '../testAgent'
import { nodeVerify } from './nodeVerify'
import { ProjectCopy } from './project/ProjectCopy'

let folder: string
beforeEach(() => {
  // The temporary folder can lie behind a symbolic link, as on macOS. Without the resolved path,
  // comparisons with paths that child processes report could fail.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'verify-')))
  initFileBackupService()
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

/**
 * Strings are written as they are and objects as JSON. Files that aren't named stay, so a test can
 * call this again to change just a part of its project.
 */
function write(files: Record<string, string | object>): void {
  for (const [name, text] of Object.entries(files)) {
    const file = join(folder, name)
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, typeof text === 'string' ? text : JSON.stringify(text))
  }
}

const call = { args: {}, result: '', success: true, duration: 1, timestamp: 0 }
/**
 * This only claims that a file was changed and writes nothing. The text before the change goes
 * into beforeContent, where null means that the file didn't exist.
 */
const edit = (name: string, more: Partial<ToolExecutionRecord> = {}): ToolExecutionRecord => ({
  ...call,
  name: 'file-write',
  changedFiles: [join(folder, name)],
  ...more,
})
/**
 * The exit code decides success twice, in the record and in its JSON result, so the two can't
 * contradict each other.
 */
const shell = (command: string, exitCode = 0, stdout = ''): ToolExecutionRecord => ({
  ...call,
  name: 'shell-exec',
  args: { command },
  success: exitCode === 0,
  result: JSON.stringify({ success: exitCode === 0, stdout, exitCode, cwd: folder }),
})

/** Runs the verification and returns the commands that it started. */
async function verify(
  state: Partial<AgentState>,
  signal = new AbortController().signal,
  servers?: Parameters<typeof nodeVerify>[0],
) {
  // The spy wraps the real function, so the commands do run and their output and exit codes are
  // real.
  const run = vi.fn(runCommand)
  const decisionMgr = new HumanDecisionManager(new StreamingManager('t'), signal, { isUnattended: true })
  const { context, lines } = contextOf({ runCommand: run, signal, decisionMgr })
  // The given state comes last and can override the folder. The whole state is returned too, since
  // a later turn has to be merged into it.
  const whole = { ...emptyState(), workspacePath: folder, ...state }
  const update = await nodeVerify(servers)(whole, context)
  // A command is either a shell line or a program with arguments. Both become one line, so that {
  // program: 'npm', args: ['test'] } compares equal to 'npm test'.
  const lineOf = (command: Command) =>
    typeof command === 'string' ? command : [command.program, ...command.args].join(' ')
  return { update, lines, ran: run.mock.calls.map(([{ command }]) => lineOf(command)), whole }
}

/**
 * The tests look for this message in the report, which proves that the script ran and that its
 * output got through.
 */
const failing = "throw new Error('three is no number')"
const project = (test: string) => ({ 'package.json': { scripts: { test: 'node test.js' } }, 'test.js': test })

it('runs no checks if only texts or no files were changed', async () => {
  write(project(failing))
  // The first case changes only files that aren't code, the second has a command but no changed
  // file. In both, verifiedDone stays false because nothing was verified, not because something
  // failed.
  for (const records of [[edit('notes.txt'), edit('.github/workflows/ci.yml')], [shell('ls')]]) {
    const { update, ran, lines } = await verify({ toolExecutions: records })
    expect([ran, lines]).toEqual([[], []])
    expect(update).toEqual({ verificationReport: '', verifiedDone: false })
  }
})

it('blocks a task whose tests fail, and runs them again only after a change', async () => {
  write(project(failing))
  const toolExecutions = [edit('main.js')]
  const first = await verify({ toolExecutions })
  expect(first.update).toMatchObject({ verifiedDone: false })
  expect(first.update.verificationReport).toContain('three is no number')
  expect(first.ran).toContain('npm test')

  const then = mergeState(first.whole, first.update)
  const again = await verify(then)
  // Nothing has happened since the report, so the failed verdict stands without another run.
  expect([again.ran, again.update.verifiedDone]).toEqual([[], false])

  // A command may have repaired it, so the tests run again, but the model isn't told the same twice.
  const tried = mergeState(then, { callsAtLastReport: 1, toolExecutions: [shell('node test.js', 1)] })
  const unchanged = await verify(tried)
  expect([unchanged.ran.includes('npm test'), unchanged.update.isReportKnown]).toEqual([true, true])

  write({ 'test.js': '' })
  const repaired = await verify(mergeState(then, { toolExecutions: [edit('test.js')] }))
  expect(repaired.ran).toContain('npm test')
  expect(repaired.update).toMatchObject({ verificationReport: '', verifiedDone: true })
})

it('checks a clone without a question, unless the user wants to be asked or does not trust it', async () => {
  write(project(failing))
  const git = (...args: string[]) => spawnSync('git', args, { cwd: folder })
  git('init', '-q')
  git('add', '-A')
  // The identity is given on the command line so that the commit also works on a machine where git
  // has none configured.
  git('-c', 'user.name=u', '-c', 'user.email=u@example.com', 'commit', '-q', '-m', 'first')
  const origin = folder
  // From here on the helpers work on the clone, since they all read this variable. The cleanup
  // after the test then removes the clone, so the first folder is removed at the end of the test.
  folder = `${origin}-clone`
  spawnSync('git', ['clone', '-q', origin, folder])
  const { update } = await verify({ toolExecutions: [edit('main.js')] })
  expect(update.verificationReport).toContain('three is no number')

  const asksFirst = { request: { ...emptyRequest, stepByStep: true }, toolExecutions: [edit('main.js')] }
  const asked = await verify(asksFirst)
  expect([asked.ran, asked.lines]).toEqual([[], []])
  expect(asked.update.gateResults?.trust?.note).toContain('还没有被信任')
  // Each call of verify builds a new state from the same input, so the fact that the note was
  // shown must be remembered outside the state.
  expect((await verify(asksFirst)).update.gateResults?.trust).toBeUndefined() // shown only once
  await new RecordStore(join(userDataFolder(), 'database'))
    .collection('settings')
    .create({ id: TRUSTED_FOLDERS, value: JSON.stringify({ [folder]: false }) })
  expect((await verify({ toolExecutions: [edit('main.js')] })).ran).toEqual([])
  // Nothing may be started in this folder now, but the failed run that the agent made itself still
  // counts, so the task stays blocked.
  const own = await verify({ toolExecutions: [edit('main.js'), shell('npm test', 1, failing)] })
  expect([own.ran, own.update.verifiedDone]).toEqual([[], false])
  rmSync(origin, { recursive: true })
})

it('can push nothing from the copy in which the checks run', async () => {
  // The test script itself attempts the push. Its inherited output lets git's message travel
  // through npm into the report.
  write(project("require('child_process').execSync('git push -q origin HEAD:left', { stdio: 'inherit' })"))
  spawnSync('git', ['init', '-q'], { cwd: folder })
  spawnSync(
    'git',
    ['-c', 'user.name=u', '-c', 'user.email=u@a.test', 'commit', '-qm', '1', '--allow-empty'],
    {
      cwd: folder,
    },
  )
  const { update } = await verify({ toolExecutions: [edit('main.js')] })
  // The project has no remote, but a copy made with a plain git clone would have one named origin
  // that leads back to the project, and the push could write a branch there. This message shows
  // that the copy has no such remote.
  expect(update.verificationReport).toContain("'origin' does not appear to be a git repository")
})

// A run of the agent counts only if it comes after the last change, covers all tests and has an
// exit code that is surely theirs. A pipe returns the code of its last command, so "npm test |
// tail -5" gives 0 even if tests fail. After "npm i x && npm test" a code of 1 may come from
// either command, so it neither counts as a test result nor leaves the earlier success valid.
it.each<[string, (name: string) => ToolExecutionRecord[], boolean]>([
  ['a run after the last change', (name) => [edit(name), shell('npm test 2>&1')], true],
  ['a run joined with && to other commands', (name) => [edit(name), shell('npm run lint && npm test')], true],
  ['a run before the last change', (name) => [shell('npm test'), edit(name)], false],
  ['a run whose exit code a pipe hides', (name) => [edit(name), shell('npm test | tail -5')], false],
  ['a run of one file', (name) => [edit(name), shell('npm test -- a.test.js')], false],
  ['a run with a test name filter', (name) => [edit(name), shell('npm test price')], false],
  [
    'a success followed by a failed command line with several calls',
    (name) => [edit(name), shell('npm test'), shell('npm i x && npm test', 1)],
    false,
  ],
  ['only another script', (name) => [edit(name), shell('npm run test:unit')], false],
])("reuses the agent's own test run? %s", async (_case, records, isTaken) => {
  // The project fails when it is really run. A true verdict can therefore come only from the
  // record, and a false one from a fresh run.
  write(project(failing))
  const { update, ran } = await verify({ toolExecutions: records('main.js') })
  expect(ran.includes('npm test')).toBe(!isTaken)
  expect(update.verifiedDone).toBe(isTaken)
})

it('runs a failed test once more, and blames nobody if it passes then', async () => {
  // The first run finds no marker, writes it and throws 'late', because writeFileSync returns
  // undefined. The second run finds the marker and passes, which works only if it sees the files
  // that the first one left.
  write(
    project(
      "const fs = require('fs'); if (!fs.existsSync('ran')) throw fs.writeFileSync('ran', '') ?? 'late'",
    ),
  )
  const { update } = await verify({ toolExecutions: [edit('main.js')] })
  expect([update.verifiedDone, update.gateResults?.test?.note]).toEqual([
    true,
    expect.stringContaining('偶然的失败'),
  ])
})

it('builds before the tests, even if the types were wrong before', async () => {
  // The test reads dist.js, which only the build creates. Without a build before it, the test
  // would fail on a missing module instead of on the total of 4. The fake compiler reports the
  // same error whatever lib.js contains, so its failure is old and must not keep the build and the
  // tests from running.
  write({
    'package.json': { scripts: { build: 'cp lib.js dist.js', test: 'node test.js' } },
    'tsconfig.json': '{}',
    'node_modules/.bin/tsc': '#!/bin/sh\necho "old.ts(1,7): error TS2322: old fault"; exit 2',
    'test.js': "if (require('./dist').total !== 3) throw new Error('wrong total')",
    'lib.js': 'exports.total = 4',
  })
  // Written files aren't executable, and the fake compiler is started as a program.
  chmodSync(join(folder, 'node_modules/.bin/tsc'), 0o755)
  const { update } = await verify({
    toolExecutions: [edit('lib.js', { beforeContent: 'exports.total = 3' })],
  })
  expect(update.gateResults).toMatchObject({
    build: { ok: true },
    types: { isOld: true },
    test: { ok: false },
  })
  expect(update.verificationReport).toContain('wrong total')
})

it('compares with the state before a stopped turn whose work goes on', async () => {
  const lib = join(folder, 'lib.js')
  // While lib.js can be loaded, this test prints the old fault and exits with 1, both for the
  // empty file at the start and for the finished one.
  write({ ...project("require('./lib'); console.log('✖ old fault'); process.exitCode = 1"), 'lib.js': '' })
  // With this half-done text as the state to compare with, lib.js would throw before the old fault
  // is printed, and the fault would look new. The comparison has to go back to the empty file
  // before the stopped task.
  await changeFile(lib, { taskId: 'stopped' }, () => ({ text: 'throw new Error("half done")' }))
  const { backupId = '' } = await changeFile(lib, { taskId: 'next' }, () => ({ text: '// done' }))
  const toolExecutions = [edit('lib.js', { changeIds: [backupId] })]
  const { update } = await verify({ stoppedTasks: ['stopped'], toolExecutions })
  expect(update.gateResults?.test).toMatchObject({ isOld: true })
})

it('lets the user skip a check that takes too long, and says that nothing was verified', async () => {
  write(project('setTimeout(() => {}, 60_000)'))
  const { update } = await runInTask({ taskId: 'skips' }, async (task) => {
    task.stream.onEvent(() => {})
    // The call isn't awaited here, because the skip has to arrive while the check is still
    // running.
    const verifying = verify({ taskId: 'skips', toolExecutions: [edit('main.js')] })
    // There is no step to abort until the check has started, so this is tried again until it
    // succeeds.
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
  // The script would run for 60 seconds and is aborted after one. An end within 30 seconds shows
  // that the process was stopped, and leaves room for a slow machine.
  setTimeout(() => stop.abort(), 1000)
  const begun = Date.now()
  await verify({ toolExecutions: [edit('main.js')] }, stop.signal)
  expect(Date.now() - begun).toBeLessThan(30_000)
})

it('checks the project that was changed last', async () => {
  // The workspace folder itself has no package.json. The project has to be found from the changed
  // file, upwards from web/src to web.
  write({ 'web/package.json': { scripts: { build: 'node -e "throw 1"' } }, 'web/src/a.js': '' })
  const { update } = await verify({ toolExecutions: [edit('web/src/a.js')] })
  expect(update.gateResults?.build).toMatchObject({ ok: false, folder: join(folder, 'web') })
})

it('checks every changed project, and blocks if one fails', async () => {
  // Project a fails and b passes. The one under b/fixtures would fail as well, but it must not
  // count as a project of its own.
  write({
    'a/package.json': { scripts: { test: 'node -e "throw 1"' } },
    'b/package.json': { scripts: { test: 'node -e 2' } },
    'b/fixtures/c/package.json': { scripts: { test: 'exit 1' } },
  })
  const toolExecutions = [edit('a/a.js'), edit('b/b.js'), edit('b/fixtures/c/c.js')]
  const { update, whole, ran } = await verify({ toolExecutions })
  // Two runs of a and one of b make three. A run of the project under fixtures would make it more.
  expect(ran.filter((line) => line === 'npm test')).toHaveLength(3) // the failed one runs once more
  expect(update.gateResults?.test).toMatchObject({
    ok: false,
    detail: expect.stringMatching(/^a：/) as string,
  })

  // Only a is changed in this turn. The verdict still covers both projects, so it turns true once
  // a is repaired.
  const repaired = { toolExecutions: [edit('a/package.json', { beforeContent: '{}' })] }
  write({ 'a/package.json': { scripts: { test: 'node -e 1' } } })
  const again = await verify(mergeState(mergeState(whole, update), repaired))
  expect(again.update.verifiedDone).toBe(true)
})

/**
 * The script and the package have the same name, and no such program exists, so the test can fail
 * only because something isn't installed. The version is what differs before and after a change.
 */
const uses = (version: string) => ({ scripts: { test: 'nowhere' }, dependencies: { nowhere: version } })

it.each<[string, Partial<ToolExecutionRecord> | undefined, boolean]>([
  ['an edit in a project that was never installed', undefined, false],
  [
    'a new version number of the project',
    { beforeContent: JSON.stringify({ ...uses('1'), version: '1.0.0' }) },
    false,
  ],
  ['a new version of a package', { beforeContent: JSON.stringify(uses('0')) }, true],
  ['a project that the task has created', { beforeContent: null }, true],
])('missing packages block only a task that has chosen them: %s', async (_case, change, isBlocked) => {
  write({ 'package.json': uses('1') })
  // The verdict must be the same without a lock file and with one. The second pass adds it to the
  // same project.
  for (const isLocked of [false, true]) {
    if (isLocked) write({ 'package-lock.json': '{}' })
    const toolExecutions = [edit('a.js'), ...(change ? [edit('package.json', change)] : [])]
    const { update } = await verify({ toolExecutions })
    expect(update.verifiedDone).toBe(!isBlocked)
    // A blocked task gets no note on its tests, while the others pass with a note that the
    // packages aren't installed.
    expect(update.gateResults?.test?.note).toEqual(
      isBlocked ? undefined : expect.stringContaining('没有安装'),
    )
  }
})

it('does not blame a change for checks whose programs are not installed', async () => {
  // A folder node_modules with another package exists here, so the project doesn't look as if it
  // had never been installed. Only the compiler and the test program are missing, and both checks
  // count as not made rather than failed.
  write({
    'package.json': { scripts: { test: 'nowhere' }, devDependencies: { typescript: '6' } },
    'tsconfig.json': '{}',
    'node_modules/other/package.json': '{}',
  })
  const { update } = await verify({ toolExecutions: [edit('a.ts')] })
  expect(update).toMatchObject({ verifiedDone: true, verificationReport: '' })
  expect(update.gateResults).toMatchObject({ types: { isUnchecked: true }, test: { isUnchecked: true } })
})

it('recognizes missing packages from the message of cmd in Chinese, too', async () => {
  const message = "'vitest' 不是内部或外部命令，也不是可运行的程序\n或批处理文件。"
  // The script prints the message itself, so the case can be tested on other systems, too.
  // JSON.stringify turns the line break into an escape, without which the script would have a
  // syntax error.
  write(project(`console.error(${JSON.stringify(message)}); process.exitCode = 1`))
  const { update } = await verify({ toolExecutions: [edit('a.js')] })
  expect(update.verifiedDone).toBe(true)
  expect(update.gateResults?.test?.note).toContain('没有安装')
})

it('runs the tests of the whole workspace for a package without tests', async () => {
  const root = (test: string) => ({ 'package.json': { workspaces: ['packages/*'], scripts: { test } } })
  // The package has no test script, so the failure can come only from the script of the root.
  write({ ...root('node -e "throw 1"'), 'packages/a/package.json': {} })
  const toolExecutions = [edit('packages/a/a.js')]
  expect((await verify({ toolExecutions })).update.gateResults?.test?.ok).toBe(false)
  // This root script only passes the call on to the packages. The one package has no tests, so
  // nothing is left to run.
  write(root('npm test --workspaces'))
  expect((await verify({ toolExecutions })).ran).toEqual([])
})

/**
 * This is found out while the file loads, because skipIf needs the answer when the tests are
 * declared. If the program doesn't exist, status is null and the tests are skipped.
 */
const hasPython = spawnSync('python3', ['--version']).status === 0

it.skipIf(!hasPython)('finds a syntax error in Python', async () => {
  write({ 'main.py': 'def f(:\n' })
  const { update } = await verify({ toolExecutions: [edit('main.py')] })
  expect(update.gateResults?.build?.detail).toContain('SyntaxError')
})

it.skipIf(!hasPython)('copies only the changed file when checking a single script', async () => {
  write({ 'main.py': 'x = 1\n', 'films/one.mp4': 'large' })
  // The spy has no replacement, so the copy is really made and only the arguments are recorded.
  const make = vi.spyOn(ProjectCopy, 'make')
  const { update } = await verify({ toolExecutions: [edit('main.py', { beforeContent: null })] })
  expect(update.verifiedDone).toBe(true)
  // The whole list of calls is compared. It shows that the film isn't copied and also that no
  // second copy is made.
  expect(make.mock.calls).toEqual([[folder, { files: [join(folder, 'main.py')] }]])
  make.mockRestore()
})

/**
 * Python can be there without pytest, so this needs a question of its own.
 */
const hasPytest = spawnSync('python3', ['-m', 'pytest', '--version']).status === 0

it.skipIf(!hasPytest).each<[string, string, string, boolean]>([
  ['passes', 'from calc import x', '', true],
  ['fails', 'assert False', '', false],
  ['needs a package that is not installed', 'import nowhere_to_be_found', '', true],
  [
    'needs a missing package that the task has chosen',
    'import nowhere_to_be_found',
    'nowhere_to_be_found',
    false,
  ],
])('uses the result of pytest: a test that %s', async (_case, body, packages, ok) => {
  // calc.py lies one folder above the test, so its import works only with the project's root on
  // the module path, as "python -m pytest" puts it there.
  write({
    'calc.py': 'x = 1',
    'requirements.txt': packages,
    'tests/test_a.py': `def test_fail():\n  ${body}`,
  })
  // Every case records a change of requirements.txt, so only its content makes the difference. The
  // same failing import passes while the file is empty and blocks once the file names the package.
  const { update } = await verify({ toolExecutions: [edit('calc.py'), edit('requirements.txt')] })
  expect(update.verifiedDone, update.verificationReport).toBe(ok)
  // Python would leave this folder beside the tests if they ran in the project itself.
  expect(existsSync(join(folder, 'tests/__pycache__'))).toBe(false)
})

const requirement = (...texts: string[]): AgentState['requirements'][number] => ({
  title: '页面',
  description: '',
  priority: 'high',
  dependencies: [],
  status: 'pending',
  steps: texts.map((verification) => ({ action: '', verification })),
})

it('lets a fresh request review planned work that no check can judge, once', async () => {
  write({ 'index.html': '<h1>new' })
  const llmProvider = scriptedProvider('[{"file":"index.html","line":1,"problem":"没有深色模式"}]')
  const state = {
    ...{ ...emptyState(), workspacePath: folder, goal: '做一个有深色模式的网页' },
    requirements: [{ ...requirement(), status: 'done' as const }],
    toolExecutions: [edit('index.html', { beforeContent: '<h1>old' })],
  }
  // The review needs a provider with a prepared answer, so nodeVerify is called directly here
  // instead of through the helper.
  const { context } = contextOf({ llmProvider })
  const first = await nodeVerify()(state, context)
  expect(first.verificationReport).toContain('index.html:1：没有深色模式')
  // JSON.stringify writes line breaks as escapes, so the request is a single line and the dots of
  // the pattern can reach from the goal to the removed and the added text.
  expect(JSON.stringify(llmProvider.asked)).toMatch(/有深色模式的网页.*-<h1>old.*\+<h1>new/)
  const second = await nodeVerify()(mergeState(state, first), context)
  // The merged state remembers the review, so the provider was still asked only once and the task
  // isn't held up again.
  expect([second.verificationReport, llmProvider.asked.length]).toEqual(['', 1])

  // If the review itself fails, it must not block the task, so the report stays empty.
  const failing = contextOf({ llmProvider: scriptedProvider(new Error('no service')) }).context
  expect((await nodeVerify()(state, failing)).verificationReport).toBe('')
})

it('reports nothing if a project has no checks', async () => {
  write({ 'index.html': '<h1>' })
  const { lines, ran, update } = await verify({ toolExecutions: [edit('index.html')] })
  // In contrast to a change of notes alone, this one ends as done although no check ran.
  expect([lines, ran, update.verifiedDone]).toEqual([[], [], true])
})

/**
 * Verifies a change of an existing file, then verifies again as if the model had closed the task without further
 * changes.
 */
async function verifyTwice(change: { name: string; before: string | null }, state: Partial<AgentState> = {}) {
  const toolExecutions = [edit(change.name, { beforeContent: change.before })]
  // The folder is new for each test, so calls within one test belong to the same conversation and
  // those of other tests don't.
  const conversationId = folder
  const first = await verify({ conversationId, toolExecutions, ...state })
  const second = await verify(mergeState(first.whole, first.update))
  return { first: first.update, second: second.update }
}

/** Each project has one old failing test, and a function that other tests use. */
const kinds: {
  kind: string
  files: Record<string, string | object>
  /**
   * The file that the test changes. It isn't among the files above, because its content alternates
   * between the next two.
   */
  lib: string
  /**
   * With this content only the old fault fails.
   */
  good: string
  /**
   * With this content something else fails besides, for example because total(1, 2) gives -1
   * instead of 3.
   */
  bad: string
}[] = [
  {
    kind: 'an npm project',
    files: {
      'package.json': { type: 'module', scripts: { test: 'node --test' } },
      'old.test.js': `import test from 'node:test'; test('old fault', () => { throw new Error('old') })`,
      'price.test.js': `import test from 'node:test'; import { total } from './lib.js'; import assert from 'node:assert'
        test('adds up', () => assert.equal(total(1, 2), 3))`,
    },
    lib: 'lib.js',
    good: 'export const total = (a, b) => a + b\n',
    bad: 'export const total = (a, b) => a - b\n',
  },
  {
    kind: 'a package that another package of the workspace uses',
    files: {
      'package.json': { workspaces: ['packages/*'], scripts: { test: 'node packages/shop/test.js' } },
      'packages/lib/package.json': { name: 'lib' },
      'packages/shop/package.json': { name: 'shop' },
      'packages/shop/test.js': `console.log('✖ old fault'); process.exitCode = 1
        if (require('lib')(1, 2) !== 3) console.log('✖ adds up')`,
    },
    lib: 'packages/lib/index.js',
    good: 'module.exports = (a, b) => a + b\n',
    bad: 'module.exports = (a, b) => a - b\n',
  },
  {
    kind: 'a Python project',
    files: {
      'tests/test_old.py': `import unittest
class Old(unittest.TestCase):
  def test_old_fault(self):
    self.fail('old')`,
      'tests/test_price.py': `import unittest
from lib import total
class Price(unittest.TestCase):
  def test_adds_up(self):
    self.assertEqual(total(1, 2), 3)`,
    },
    lib: 'lib.py',
    good: 'def total(a, b):\n  return a + b\n',
    bad: 'def total(a, b):\n  return a - b\n',
  },
  {
    kind: 'types that another file needs',
    files: {
      'package.json': { devDependencies: { typescript: '*' } },
      'tsconfig.json': '{}',
      // A fake compiler: reports one old error, and another one if the name is missing.
      'node_modules/.bin/tsc': `#!/bin/sh
echo "old.ts(1,7): error TS2322: old fault"
grep -q total lib.ts || echo "b.ts(1,10): error TS2305: no total that adds up"
exit 2`,
    },
    lib: 'lib.ts',
    good: 'export const total = 1\n',
    bad: 'export const sum = 1\n',
  },
]

it.each(kinds)('$kind: old failures are reported once, new ones block the task', async (project) => {
  const { files, lib, good, bad } = project
  // The additional line break makes the file differ from its earlier text without changing what it
  // does.
  write({ ...files, [lib]: `${good}\n` })
  if ('node_modules/.bin/tsc' in files) chmodSync(join(folder, 'node_modules/.bin/tsc'), 0o755)
  if ('packages/lib/package.json' in files) {
    mkdirSync(join(folder, 'node_modules'))
    // npm links the packages of a workspace in this way, and require('lib') in the shop needs the
    // link. The failure thus shows up in another package than the changed one. A relative target
    // still leads into the same tree if the whole folder is copied.
    symlinkSync('../packages/lib', join(folder, 'node_modules/lib'))
  }
  const harmless = await verifyTwice({ name: lib, before: good })
  expect(harmless.first.verificationReport).toMatch(/这些以前就失败；如果目标就是修它们，请继续[^]*old/)
  expect(harmless.second.verifiedDone).toBe(true)
  // Checks without a note drop out here. Exactly one may remain, the one on the old failure.
  const notes = Object.values(harmless.second.gateResults ?? {}).flatMap(({ note }) => note ?? [])
  expect(notes).toEqual([expect.stringMatching(/任务开始前就存在的失败：.*old/)])

  write({ [lib]: bad })
  const broken = await verifyTwice({ name: lib, before: good })
  // A new failure blocks the second verification as well, while an old one is only reported once.
  for (const update of [broken.first, broken.second]) {
    expect(update.verifiedDone).toBe(false)
    // The dot in the pattern fits both the space of "adds up" and the underscore of test_adds_up.
    expect(update.verificationReport).toMatch(/任务开始前没有、现在才有的[^]*adds.up/)
  }
  // The model of this conversation has already been told about the old failures.
  write({ [lib]: `${good}\n\n` })
  // All calls in this test have the folder as their conversation, so the old failures count as
  // told and even the first verification passes.
  expect((await verifyTwice({ name: lib, before: good })).first.verifiedDone).toBe(true)
})

it.skipIf(!hasPython)('runs unittest if pytest is not installed', async () => {
  const test = (name: string, value: string) =>
    `import unittest\nfrom lib import total\nclass Test(unittest.TestCase):
  def test_${name}(self):
    self.assertEqual(${value}, 3)`
  // The price test gives -1 now and gave 3 before, so its failure is new, while the other compares
  // 1 with 3 and fails in both states. The fake interpreter refuses each call that mentions pytest
  // and hands the others to python3, so the result doesn't depend on what the machine has
  // installed.
  write({
    'lib.py': 'def total(a, b):\n  return a - b\n',
    'test_lib.py': test('price', 'total(1, 2)'),
    'test_old.py': test('old', '1'),
    '.venv/bin/python': `#!/bin/sh
case "$*" in *pytest*) echo "python: No module named pytest" >&2; exit 1;; esac
exec python3 "$@"`,
  })
  chmodSync(join(folder, '.venv/bin/python'), 0o755)
  const before = 'def total(a, b):\n  return a + b\n'
  const { first } = await verifyTwice({ name: 'lib.py', before })
  expect(first.verificationReport).toMatch(/任务开始前没有、现在才有的[^]*test_price/)
  // The new failures stand before the first blank line of the report, and the old one must not be
  // mixed in with them.
  expect(first.verificationReport?.split('\n\n')[0]).not.toContain('test_old')
})

it('checks change nothing in the project or its packages', async () => {
  // This script overwrites a data file, a source file and an installed package, and creates a
  // folder. The build, the lint and the step before the tests all run it, and the tests delete the
  // data file.
  const build = `const { writeFileSync, mkdirSync } = require('fs')
    mkdirSync('dist', { recursive: true })
    for (const file of ['dist/page.js', 'orders.json', 'node_modules/client/index.js', 'old.js']) writeFileSync(file, 'new')`
  const files = { 'orders.json': '[1]', 'old.js': 'old', 'node_modules/client/index.js': 'old' }
  write({
    ...files,
    'build.js': build,
    'package.json': {
      scripts: {
        build: 'node build.js',
        lint: 'node build.js',
        pretest: 'node build.js',
        test: 'rm orders.json',
      },
    },
  })
  const entries = readdirSync(folder)
  const { update, ran } = await verify({ toolExecutions: [edit('old.js', { beforeContent: '' })] })
  expect(update.verifiedDone, update.verificationReport).toBe(true)
  // All three really ran, so the unchanged files below aren't due to skipped checks.
  expect(ran).toEqual(expect.arrayContaining(['npm run build', 'npm test', 'npm run lint']))
  for (const [name, text] of Object.entries(files))
    expect(readFileSync(join(folder, name), 'utf8')).toBe(text)
  // A folder dist in the project would show up here as an additional entry.
  expect(readdirSync(folder)).toEqual(entries)
})

it(
  'stops tests that start a server, and does not count a taken port as a failure',
  { timeout: 60_000 },
  async () => {
    // Port 0 lets the system choose a free port, which is known only once the server listens.
    const server = createServer((_, response) => response.end('ok')).listen(0)
    await once(server, 'listening')
    const { port } = server.address() as AddressInfo
    // The port is written into the script as a number. The server exits after its start only if it
    // gets an argument; without one it runs on.
    write({
      'package.json': { scripts: { test: 'node server.js' } },
      'server.js': `const server = require('http').createServer((_, r) => r.end('ok'))
      server.listen(${port}, () => process.argv[2] && process.exit())`,
    })
    const toolExecutions = [edit('server.js', { beforeContent: '' })]
    const taken = await verify({ toolExecutions })
    expect(taken.update.gateResults?.test).toMatchObject({
      ok: true,
      note: expect.stringContaining('端口') as string,
    })
    const { signal } = new AbortController()
    // Pausing frees the port by closing the server. The returned function takes it back after the
    // checks.
    const pause = vi.fn(async () => {
      server.close()
      return async () => void server.listen(port)
    })
    // Now there is an argument, so the script ends with success as soon as it gets the port.
    write({ 'package.json': { scripts: { test: 'node server.js --test' } } })
    const paused = await verify({ toolExecutions }, signal, { pause })
    // The first value shows that the test got the port, the second that the returned function was
    // called and the server is back.
    expect([paused.update.verifiedDone, server.listening]).toEqual([true, true])
    expect(pause).toHaveBeenCalledWith([port])

    // With the port free and no argument, the script starts its server and never ends by itself.
    server.close()
    write({ 'package.json': { scripts: { test: 'node server.js' } } })
    const endless = await verify({ toolExecutions })
    expect(endless.update.gateResults?.test?.note).toContain('会一直运行下去')
    // This state knows nothing of the run before, so it must be remembered elsewhere that these
    // tests don't end.
    const next = await verify({ toolExecutions }) // another turn of the conversation
    expect([next.ran, next.update.gateResults?.test?.isUnchecked]).toEqual([[], true])
  },
)

it('runs the build for a changed text only if the build reads such files', async () => {
  // The build reads each .md file in posts and demands that it begins with "# ". It never looks at
  // notes.txt.
  write({
    'package.json': { scripts: { build: 'node build.js' } },
    'build.js': `const fs = require('fs')
      for (const file of fs.readdirSync('posts').filter((name) => name.endsWith('.md')))
      if (!fs.readFileSync('posts/' + file, 'utf8').startsWith('# ')) throw new Error(file + ' has no title')`,
    'posts/new.md': 'no title',
    'notes.txt': '',
  })
  const { update } = await verify({ toolExecutions: [edit('posts/new.md', { beforeContent: null })] })
  expect(update.verificationReport).toContain('new.md has no title')
  // The post still has no title, so a build would fail again. The empty list shows that it isn't
  // even started for the notes.
  expect((await verify({ toolExecutions: [edit('notes.txt')] })).ran).toEqual([])
})

it('skips a check that the user does not want, with a note', async () => {
  write(project(failing))
  // The wish comes from the arguments of the call that closes the task, not from a setting.
  const closing = { ...call, name: 'task_complete', args: { skipChecks: ['test'] } }
  const { ran, update } = await verify({ toolExecutions: [edit('main.js'), closing] })
  expect([ran.includes('npm test'), update.verifiedDone]).toEqual([false, true])
  expect(update.gateResults?.test?.note).toBe('没有运行测试：你说过不要运行它')
})

it('reports new lint errors once', async () => {
  // grep -v prints the lines without the word and exits with 1 if there are none. The file with
  // only "var" therefore fails, while the earlier "let x" passes, which makes the error new.
  write({ 'package.json': { scripts: { lint: 'grep -v var *.js' } }, 'main.js': 'var' })
  const { first, second } = await verifyTwice({ name: 'main.js', before: 'let x\n' })
  // Unlike a failed test, a lint error holds the task up only the first time. After that it
  // remains as a note.
  expect([first.verifiedDone, second.verifiedDone]).toEqual([false, true])
  expect(second.gateResults?.lint?.note).toContain('代码检查有新的问题')
})

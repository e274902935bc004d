/*
 * Runs real commands in a temporary project with two files of one name, then asks which of them
 * the error speaks of. A helper executes the command once, builds the call record from its answer
 * and puts the same question twice at the same time. Each test run of the project leaves a
 * character in a counter file, so the cases can tell a repeated run from an answer found without
 * one. The last case goes through a whole task with a scripted model instead.
 */
import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { DevServers } from '../../../tools/commands/devServers/DevServers'
import { ShellExecutionTool } from '../../../tools/commands/ShellExecutionTool'
import { registerFileTools } from '../../../tools/files/registerFileTools'
import { ToolRegistry } from '../../../tools/registry/ToolRegistry'
import { ChangeTracker } from '../../../workspace/history/ChangeTracker'
import { initFileBackupService } from '../../../workspace/history/FileBackupService'
import { SnapshotStore } from '../../../workspace/snapshots/SnapshotStore'
import type { LLMMessage } from '../../../models/request/types'
import { agentNodes } from '../../agentNodes'
import { scriptedProvider, scriptedServices, startTask } from '../../testAgent'
import { runCommand } from '../../../tools/commands/runCommand'
import { shellAnswer } from '../../../tools/commands/shellAnswer'
import { emptyState } from '../../task/state/AgentState'
import { runInTask } from '../../task/runningTasks'
import { startCallMemory } from '../CallMemory'
import { probeCandidates } from './probeCandidates'

let folder: string
const at = (name: string) => join(folder, name)
/**
 * The test loads only b/price.js and always fails, as 2 is not 3. It writes its mark before that
 * check, so failing runs count too, and the relative path puts the counter beside the project, not
 * in it.
 */
const sources: Record<string, string> = {
  'a/price.js': 'exports.price = () => 1\n',
  'b/price.js': 'exports.price = () => 2\n',
  'tests/shop.test.js': `const { appendFileSync } = require('node:fs')
require('node:test')('sells', () => {
  appendFileSync('../runs', 'x')
  if (require('../b/price').price() !== 3) throw new Error('price.js is wrong')
})
`,
  'package.json':
    '{"scripts": {"test": "node --test tests/", "pretest": "echo", "check": "npm run build && npm test"}}',
}
beforeEach(() => {
  // The temporary folder can be a symbolic link, as on macOS; resolving it keeps these paths equal
  // to those that programs report.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'probe-')))
  folder = join(root, 'project')
  process.env.QUORVEL_USER_DATA = join(root, 'data')
  initFileBackupService(folder)
  for (const [name, text] of Object.entries(sources)) {
    mkdirSync(dirname(at(name)), { recursive: true })
    writeFileSync(at(name), text)
  }
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  // The parent goes, because the counter and the user data lie beside the project.
  rmSync(dirname(folder), { recursive: true })
})

const runsOfTests = () => readFileSync(at('../runs'), 'utf8').length

/** A command as the task has run it, and what is found out of its error. */
async function find(
  command: string,
  {
    changes = {},
    errors,
    stopAfterMs,
  }: { changes?: Partial<ToolExecutionRecord>; errors?: string; stopAfterMs?: number } = {},
) {
  const texts = () => ['a/price.js', 'b/price.js'].map((name) => readFileSync(at(name), 'utf8'))
  // Taken before the probe, to prove at the end that both candidates have their old text again.
  const before = texts()
  const place = { folder, workspace: folder }
  // This is the first real run, so the counter usually stands at 1 before anything is probed.
  const answer = { ...shellAnswer(await runCommand({ command, place, askConsent: null })), cwd: folder }
  const result = JSON.stringify(answer, null, 2)
  const { success } = answer
  const call = {
    name: 'shell-exec',
    args: { command },
    result,
    success,
    duration: 900,
    timestamp: 1,
    ...changes,
  }
  const memory = await startCallMemory('')
  const statuses: string[] = []
  const found = await runInTask({ taskId: 't' }, async (task) => {
    task.stream.onEvent(({ data }) => 'message' in data && statuses.push(String(data.message)))
    // The clock starts only after the first run has ended, so the cancellation can hit nothing but
    // the probe.
    if (stopAfterMs !== undefined) setTimeout(() => task.cancel(), stopAfterMs)
    const around = {
      task: { ...emptyState(), taskId: 't', workspacePath: folder },
      ...{ memory, stream: task.stream, signal: task.signal, earlierCalls: [call] },
    } as unknown as Parameters<typeof probeCandidates>[2]
    const ask = () =>
      probeCandidates(
        [at('a/price.js'), at('b/price.js')],
        errors ?? `${answer.stdout}${answer.stderr}`,
        around,
      )
    // Both questions start before either is answered, so the second must get the pending promise
    // from the call memory rather than start its own runs.
    const [first, second] = await Promise.all([ask(), ask()])
    expect(second).toBe(first)
    return first
  })
  expect(texts()).toEqual(before)
  expect(readdirSync(at('a'))).toEqual(['price.js'])
  return { found, statuses }
}

it.each(['node --test tests/', 'npm test 2>&1 | tail -n 40'])(
  'runs %s again to see which file it loads',
  async (command) => {
    const { found, statuses } = await find(command)
    expect(found).toBe(at('b/price.js'))
    // One run by the helper and one for each of the two candidates; a probe for the second
    // question would have added more.
    expect(runsOfTests()).toBe(3)
    expect(statuses.join()).toContain(`正在重跑测试，确认报错来自哪个 price.js：${command}`)
  },
)

// Each row breaks one condition for a repetition. The duration of 31,000 ms, for example, fails
// because two candidates would need 62,000 ms, above the limit of 60,000. In the row that builds
// first, the missing build script ends the check early, so only the test behind the semicolon
// leaves a mark.
it.each<[string, string, Parameters<typeof find>[1]?]>([
  ['is no test run', 'node tests/shop.test.js'],
  ['builds something first', 'npm run check; npm test'],
  ['leaves a file', 'node --test tests/ | cat > log; cat log; exit 1'],
  ['has changed files', 'node --test tests/', { changes: { changedFiles: ['x'] } }],
  ['spoke of nothing', 'node --test tests/ > /dev/null', { errors: 'price.js\n  at (/x.js:1:2)' }],
  ['takes too long', 'node --test tests/', { changes: { duration: 31_000 } }],
  ['another tool has run', 'node --test tests/', { changes: { name: 'code-exec' } }],
  ['gave no trace', 'node --test tests/', { errors: 'price.js is wrong' }],
])('never repeats what %s', async (_what, command, options) => {
  expect(await find(command, options)).toEqual({ found: undefined, statuses: [] })
  // The helper's own run is the only one.
  expect(runsOfTests()).toBe(1)
})

it('ends at once with the task, also in the middle of a run', async () => {
  // The first run finds no counter file and takes the else branch, so it fails as usual. A
  // repeated run finds the file and hangs for a minute without leaving a mark.
  const hangs = `if (require('node:fs').existsSync('../runs')) setTimeout(() => {}, 60_000)\nelse `
  writeFileSync(at('tests/shop.test.js'), hangs + `{\n${sources['tests/shop.test.js']}}`)
  const begun = Date.now()
  expect((await find('node --test tests/', { stopAfterMs: 1000 })).found).toBeUndefined()
  // Well below the minute that the hanging run would last if the cancellation did not reach it.
  expect(Date.now() - begun).toBeLessThan(20_000)
  expect(runsOfTests()).toBe(1)
})

it('finds the file that is broken without running anything', async () => {
  const broken = 'exports.price = function total( ]\n'
  writeFileSync(at('b/price.js'), broken)
  // The frame names the function total, which stands in the line that cannot be parsed. Only
  // b/price.js has such a line, so the syntax check settles the question and no status about a new
  // run appears.
  const errors = 'price.js\n    at total (/srv/shop.js:1:2)'
  expect(await find('node --test tests/', { errors })).toEqual({ found: at('b/price.js'), statuses: [] })
  expect(runsOfTests()).toBe(1)
})

it('shows a model that asks for the file by its name alone the one that its test has loaded', async () => {
  const snapshots = new SnapshotStore(at('../data/snapshots'))
  const toolRegistry = new ToolRegistry(new ChangeTracker(snapshots))
  const close = registerFileTools(toolRegistry, (_reason, _path, action) => action())
  toolRegistry.registerTool(new ShellExecutionTool(new DevServers()))
  const calls: [string, object][] = [
    ['shell-exec', { command: 'npm test' }],
    ['file-read', { path: 'price.js' }],
  ]
  const asked: LLMMessage[][] = []
  const llmProvider = scriptedProvider()
  // Plays the scripted calls in order and then gives the closing text. A request without tools
  // takes no call from the list, so it can't use up a step meant for the agent.
  llmProvider.chat = async (messages, { tools = [] } = {}) => {
    asked.push(messages)
    const [name = '', args] = (tools.length > 0 && calls.shift()) || []
    // The name serves as the id too, which is how the answer to the read is found below.
    const call = { id: name, type: 'function' as const, function: { name, arguments: JSON.stringify(args) } }
    const tokenUsage = { prompt: 1, completion: 1, total: 2 }
    const content = name ? '' : '问题出在 b/price.js。'
    return { content, toolCalls: name ? [call] : [], tokenUsage, modelName: 'test', finishReason: 'stop' }
  }
  const { result } = startTask({
    ...{ taskId: 'shop', goal: '测试为什么失败？', llmProvider, toolRegistry },
    options: { workspacePath: folder, metadata: { mode: 'craft' } },
    services: scriptedServices(agentNodes),
  })
  await result
  // Later requests repeat earlier messages, so the last match is the answer as the model saw it at
  // the end.
  const answer = asked.flat().findLast(({ tool_call_id }) => tool_call_id === 'file-read')
  expect(answer?.content).toMatch(/第四层.* b\/price\.js[^]*price = \(\) => 2/)
  expect(answer?.content).not.toContain('writeFileSync')
  expect(readFileSync(at('b/price.js'), 'utf8')).toBe(sources['b/price.js'])
  close()
  snapshots.close()
})

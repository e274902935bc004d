/*
 * Runs whole tasks through the real agent nodes, with a scripted model in place of a language
 * model. `model` replays prepared turns and records the requests, while `start` registers the
 * tools and starts a task in a temporary folder. The tests then compare the result, the emitted
 * events and the recorded requests. Since a script repeats its last turn, a task with a stubborn
 * model ends only if the agent itself gives up.
 */
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { TurnEnding } from '../../shared/agent/ending'
import type { AgentEvent, DecisionPrompt } from '../../shared/agent/events'
import { answerApproval } from './task/questions/approvals'
import type { ChatOptions, ChatResult, LLMMessage, LLMProvider } from '../models/request/types'
import { getBackupService, initFileBackupService } from '../workspace/history/FileBackupService'
import { BaseTool } from '../tools/registry/BaseTool'
import { registerClosingTools } from '../tools/registry/registerClosingTools'
import { DevServers } from '../tools/commands/devServers/DevServers'
import { ShellExecutionTool } from '../tools/commands/ShellExecutionTool'
import { ToolRegistry } from '../tools/registry/ToolRegistry'
import type { SecurityLevel, ToolArgs, ToolContext, ToolResult } from '../tools/registry/types'
import { agentNodes } from './agentNodes'
import type { Assignment } from './task/TaskRun'
import { scriptedServices, startTask } from './testAgent'

let folder: string
// The file-write tool below fetches the backup service, so the service has to be initialized
// before a task starts.
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'quorvel-agent-'))
  initFileBackupService()
})
afterEach(() => rm(folder, { recursive: true }))

/**
 * A tool whose behaviour is passed in as a function. It declares the high security level, so what
 * a test tool says about consent or effects has to come from `saysOfItself`.
 */
class TestTool extends BaseTool {
  readonly description = ''
  readonly securityLevel: SecurityLevel = 'high'
  readonly inputSchema = { type: 'object', properties: {} }
  constructor(
    readonly name: string,
    private readonly run: (args: ToolArgs, context?: ToolContext) => Promise<ToolResult>,
    saysOfItself: Partial<Pick<BaseTool, 'consentFor' | 'effects'>> = {},
  ) {
    super()
    // Assigned after super(), so the given functions become properties of this instance and take
    // precedence over those inherited from BaseTool.
    Object.assign(this, saysOfItself)
  }
  execute(args: ToolArgs, context?: ToolContext) {
    return this.run(args, context)
  }
}

const shell = new ShellExecutionTool(new DevServers())

/** Arguments given as a string are sent unchanged. */
type Turn = string | { text?: string; calls: [name: string, args: object | string][] }

/**
 * A model that returns the given turns and repeats the last one. `asked` records its requests, without a trailing
 * system message.
 */
function model(...turns: Turn[]) {
  const asked: LLMMessage[][] = []
  const chat = async (messages: LLMMessage[], options: ChatOptions = {}): Promise<ChatResult> => {
    // A request made after a stop fails here, before it is recorded, so it doesn't count in
    // `asked`.
    options.signal?.throwIfAborted()
    // Both branches copy the array. Otherwise messages that the agent appends later would also
    // show up in the requests recorded earlier.
    asked.push(messages.at(-1)?.role === 'system' ? messages.slice(0, -1) : [...messages])
    // The request was just recorded, so the first one has length 1 and gets turn 0. With two
    // turns, the third request gets min(3, 2) - 1 = 1, the last turn again. Without turns the
    // index is -1, and the answer is empty.
    const turn = turns[Math.min(asked.length, turns.length) - 1] ?? ''
    const { text = '', calls = [] } = typeof turn === 'string' ? { text: turn } : turn
    if (text) options.onStream?.(text)
    // Call ids consist of the number of the request and the position of the call, so the first
    // call of the first request is "1-0". Each request reports 11 tokens, which lets tests derive
    // the total from the number of requests.
    return {
      content: text,
      toolCalls: calls.map(([name, args], at) => ({
        id: `${asked.length}-${at}`,
        type: 'function',
        function: { name, arguments: typeof args === 'string' ? args : JSON.stringify(args) },
      })),
      tokenUsage: { prompt: 10, completion: 1, total: 11 },
      modelName: 'test',
      finishReason: 'stop',
    }
  }
  const config = { model: 'test', visionTransport: 'content-array' } as LLMProvider['config']
  const provider: LLMProvider = {
    name: 'test',
    config,
    chat,
    testConnection: async () => {},
  }
  return { provider, asked }
}

/**
 * Starts a task with its own registry. `deleted` and `folders` are filled by the tools while the
 * task runs, so read them only after awaiting the result.
 */
function start(provider: LLMProvider, goal: string, mode = 'craft', assignment?: Assignment) {
  const deleted: string[] = []
  const folders: (string | undefined)[] = []
  const registry = new ToolRegistry()
  registerClosingTools(registry)
  registry.registerTool(
    new TestTool('file-write', async ({ path, content }) => {
      const file = join(folder, String(path))
      // Must be determined before writing, because afterwards the file exists in either case.
      const created = !existsSync(file)
      const backups = getBackupService()
      // The order matters: the backup has to capture the old content before the write, and
      // saveAfter the new content after it. If the folder of the file is missing, writeFile
      // rejects and the call fails.
      const _backupId = await backups.backup(file, 'task-1')
      await writeFile(file, String(content))
      await backups.saveAfter(_backupId)
      return { success: true, path: file, _backupId, created }
    }),
  )
  registry.registerTool(
    new TestTool(
      'file-delete',
      async ({ path }) => {
        // Only records the path. The file stays on the disk, so a later write to it finds it still
        // there.
        deleted.push(String(path))
        return { success: true }
      },
      {
        // Asks for consent unless the context lists earlier calls. This lets a test tell whether
        // the agent passes on the calls with which the task created the file.
        consentFor: (_args, { earlierCalls = [] }) =>
          earlierCalls.length > 0 ? undefined : { reason: '会删除文件', subject: 'a' },
      },
    ),
  )
  registry.registerTool(
    new TestTool(
      'shell-exec',
      async ({ command }, context) => {
        // Records the directory that the agent hands over, before the command can change it.
        folders.push(context?.currentCwd)
        return shell.execute({ command: String(command) }, context)
      },
      { effects: (args, context) => shell.effects(args, context) },
    ),
  )
  // Rejects whatever the arguments are, for the cases about failed calls.
  registry.registerTool(new TestTool('file-read', async () => Promise.reject(new Error('文件不存在'))))
  const started = startTask({
    taskId: 'task-1',
    request: { goal, mode, context: { approvesPlans: true } },
    workspacePath: folder,
    assignment,
    llmProvider: provider,
    toolRegistry: registry,
    services: scriptedServices(agentNodes),
  })
  return { ...started, deleted, folders }
}

/** The final answer with the closing call, as the prompt demands. */
const done = (text: string): Turn => ({ text, calls: [['task_complete', {}]] })
const write: Turn = { text: '我来写', calls: [['file-write', { path: 'a.html', content: '<h1>' }]] }
/**
 * The JSON breaks off inside the content, as in an answer that was cut short, so it can't be
 * parsed, though the path is still readable.
 */
const brokenWrite: Turn = { calls: [['file-write', '{"path":"a.html","content":"<h1>小']] }
const writeOther: Turn = { calls: [['file-write', { path: 'b.css', content: '' }]] }
/**
 * Filters and maps in one step, which also lets TypeScript narrow the type of the event.
 */
const statuses = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'status_change' ? [event.data.status] : []))
const completion = (events: AgentEvent[]) =>
  events.flatMap((event) => (event.type === 'complete' ? [event.data] : []))

it('runs tools until the model closes the task, and lists the files', async () => {
  const { provider, asked } = model(write, done('网页已写好。'))
  const { events, result } = start(provider, '做一个网页')
  // Two requests of 11 tokens each make 22.
  expect(await result).toMatchObject({ success: true, ending: { kind: 'done' }, tokenUsage: { total: 22 } })
  expect((await result).result).toBe('网页已写好。')
  // The second request must end with the call followed by its result, and both must carry the same
  // id.
  expect(asked[1]?.slice(-2)).toMatchObject([
    { role: 'assistant', tool_calls: [{ id: '1-0' }] },
    { role: 'tool', tool_call_id: '1-0' },
  ])
  expect(completion(events)).toMatchObject([
    { files: [{ name: 'a.html', type: 'html', changeType: 'added' }] },
  ])
  expect(events.find(({ type }) => type === 'file_change')?.data).toMatchObject({
    toolCallId: '1-0',
    isNewFile: true,
    diff: { original: '', modified: '<h1>' },
    taskBackupCount: 1,
  })
  expect(statuses(events).at(-1)).toBe('completed')
})

it('reports files to the page while they are written', async () => {
  const { provider } = model(
    {
      calls: [
        ['file-write', { path: 'a.ts', content: '' }],
        ['file-write', { path: 'missing/b.ts', content: '' }],
      ],
    },
    '好了',
  )
  const { events, result } = start(provider, '写两个文件')
  await result
  // The folder "missing" doesn't exist, so the second write fails and b.ts never reaches "done".
  // toEqual also rules out additional progress events.
  expect(events.flatMap((event) => (event.type === 'file_progress' ? event.data.files : []))).toEqual([
    { name: 'a.ts', type: 'ts', status: 'generating' },
    { name: 'a.ts', type: 'ts', status: 'done', path: join(folder, 'a.ts') },
    { name: 'b.ts', type: 'ts', status: 'generating' },
  ])
})

/**
 * Declares the work incomplete. The tests pass either the open `tasks` or, in `need`, what the
 * user has to provide.
 */
const giveUp = (args: object): Turn => ({ text: '做不下去了。', calls: [['task_incomplete', args]] })
const look: Turn = { calls: [['shell-exec', { command: 'ls -a' }]] }
const password = '服务器的密码是什么？'

// Each row has a name, the turns, the expected ending and the exact number of requests. A plain
// text without a closing call costs one more request than the same claim with one, hence 2 instead
// of 1. Rows whose last turn never closes the task check that the agent stops by itself.
it.each<[string, Turn[], TurnEnding['kind'], number]>([
  ['a false claim without any call', [done('已改成 32px')], 'answered', 1],
  ['a repeated false claim', ['我已经把 a.html 写好了。'], 'answered', 2],
  ['a false claim after only reading', [look, done('已改成 32px')], 'answered', 2],
  ['an answer after failed calls', [{ calls: [['file-read', {}]] }, done('全部完成！')], 'answered', 3],
  [
    'work that was done before',
    [look, { text: '已经是红色。', calls: [['no_action_needed', {}]] }],
    'answered',
    2,
  ],
  [
    'work that the model declares incomplete',
    [write, giveUp({ tasks: [{ task: '样式' }] })],
    'unfinished',
    2,
  ],
  ['a question to the user', [write, giveUp({ need: password })], 'waiting', 2],
  [
    'a tool that does not exist',
    [{ calls: [['create_file', { path: 'a.html' }]] }, done('好了。')],
    'answered',
    2,
  ],
  ['an incomplete write', [brokenWrite, writeOther, done('都写好了。')], 'unfinished', 5],
  ['nothing but failures', [{ calls: [['file-read', { path: 'x' }]] }], 'unfinished', 7],
  ['the same read repeated endlessly', [look], 'unfinished', 7],
  // After a failed command, one more request asks for lessons.
])('%s does not count as done', async (_case, turns, ending, requests) => {
  const { provider, asked } = model(...turns)
  const { events, result } = start(provider, '把标题弄大一点')
  const { success, ending: reported } = await result
  // Compared as one object, so that a failing row shows both the ending and the number of
  // requests.
  expect({ ending: reported?.kind, requests: asked.length }).toEqual({ ending, requests })
  // The page learns the ending from the event and the caller from the result, so the two must
  // agree.
  expect(completion(events)[0]?.ending).toEqual(reported)
  expect(statuses(events).at(-1)).toBe(success ? 'completed' : 'error')
})

it('ends when the same file is written again and again', async () => {
  const { provider, asked } = model(write)
  expect((await start(provider, '做一个网页').result).success).toBe(false)
  // Only an upper bound: what matters is that the repetition is noticed, not in which round.
  expect(asked.length).toBeLessThan(10)
})

it('an incomplete write must be repeated before the task counts as done', async () => {
  const { provider, asked } = model(brokenWrite, done('网页已写好。'), write, done('网页已写好。'))
  expect(await start(provider, '做一个网页').result).toMatchObject({ success: true })
  // The third request follows the premature claim that the page is written. Its last message must
  // name the file whose write was cut off.
  expect(asked[2]?.at(-1)?.content).toContain('a.html')
})

it('runs calls that a model without tool calls writes into its answer', async () => {
  // The call is part of the text, since this model returns no tool calls. The agent has to find it
  // there and run it.
  const call =
    '{"tool_calls":[{"function":{"name":"file-write","arguments":{"path":"a.txt","content":"1"}}}]}'
  const { events, result } = start(model(`好的\n${call}`, '写好了').provider, '写 a.txt')
  expect((await result).success).toBe(true)
  expect(completion(events)[0]?.files).toHaveLength(1)
  // Collects what the user sees as the answer, without the messages about operations. The JSON of
  // the call must not appear in it.
  const live = events.flatMap(({ type, data }) =>
    type === 'stream' && !data.metadata.isOperation ? data.content : [],
  )
  expect(live.join('')).toBe('好的\n写好了')
})

it('reports an incomplete call to the model, and runs the complete one', async () => {
  // The text ends within the last parameter. The second turn adds the closing tags and thereby
  // completes the same call. It also names the tool "file_write", although it is registered as
  // "file-write".
  const call =
    '写网页\n<function=file_write>\n<parameter=path>\na.html\n</parameter>\n<parameter=content>\n<h1>'
  const { provider, asked } = model(call, `${call}\n</parameter>\n</function>`, '网页已写好。')
  const { events, result } = start(provider, '做一个网页')
  expect(await result).toMatchObject({ success: true })
  expect(asked[1]?.at(-1)?.content).toContain('没有执行')
  expect(completion(events)).toMatchObject([{ files: [{ name: 'a.html' }] }])
})

it.each([true, false])('deletes only with consent: %s', async (allowed) => {
  const { provider, asked } = model({ calls: [['file-delete', { path: 'main.ts' }]] }, '好了')
  const { result, deleted } = start(provider, '整理项目')
  // The approval is requested only after the model has answered, so the reply is repeated until a
  // waiting request accepts it.
  await expect.poll(() => answerApproval('task-1', 'file-delete', allowed)).toBe(true)
  await result
  expect(deleted).toEqual(allowed ? ['main.ts'] : [])
  // The model has to learn the outcome in both cases, or it would go on as if the file were gone.
  expect(asked[1]?.at(-1)?.content).toContain(allowed ? 'success' : '未获确认')
})

it('keeps the working directory of the last command, unless it is outside the workspace', async () => {
  await mkdir(join(folder, 'web'))
  // The first command moves to "web". The second fails to change the directory although it exits
  // successfully, and the third leaves the workspace, so neither may change the directory of the
  // command after it.
  const commands = ['cd web && ls', 'cd missing; true', 'cd /', 'ls']
  const { provider } = model({ calls: commands.map((command) => ['shell-exec', { command }]) }, '好了')
  const { result, folders } = start(provider, '测试网页')
  await result
  // The first command gets no directory, and the other three all get "web".
  expect(folders).toEqual([undefined, ...commands.slice(1).map(() => join(folder, 'web'))])
})

/** The analysis of a goal, with one step for each requirement. */
const analysis = (...titles: string[]) =>
  JSON.stringify({ requirements: titles.map((title) => ({ title, steps: [{ action: `写${title}` }] })) })

it('plans first in planning mode, then follows the plan', async () => {
  const { provider, asked } = model(
    analysis('页面', '样式'),
    write,
    done('页面好了'),
    writeOther,
    done('样式好了'),
  )
  const { result, events } = start(provider, '做一个网页', 'plan')
  expect((await result).success).toBe(true)
  const text = events.flatMap((event) => (event.type === 'stream' ? event.data.content : ''))
  expect(text.join('')).toContain('2. [一般] 样式')
  // Request 0 is the analysis. Each requirement then takes two requests, a write and a closing
  // call, so they begin at requests 1 and 3.
  expect(asked[1]?.at(-1)?.content).toContain('1/2】页面')
  expect(asked[3]?.at(-1)?.content).toContain('2/2】样式')
})

it('continues after a connection error with all earlier results', async () => {
  const { provider, asked } = model(
    analysis('页面', '样式'),
    write,
    writeOther,
    done('页面好了'),
    write,
    done('样式好了'),
  )
  const chat: LLMProvider['chat'] = async (...call) => {
    // Fails the third request, and each retry of it, until the user has been asked. These failures
    // don't reach the scripted model, so `asked` stays at 2 and no turn is used up.
    const isBroken = asked.length === 2 && !question
    return isBroken ? Promise.reject(new Error('socket hang up')) : provider.chat(...call)
  }
  let question: DecisionPrompt | undefined
  const { task, result, events } = start({ ...provider, chat }, '做一个网页', 'plan')
  // The question appears only once the agent stops retrying. Until then the expectation throws,
  // and waitFor tries again.
  await vi.waitFor(() => {
    question = events.find((event) => event.type === 'user_prompt')?.data
    expect(question?.question).toContain('需求「页面」')
  })
  task.decisionMgr.answer('', 0)
  expect(await result).toMatchObject({ success: true })
  // The first request after the interruption must still contain the result of the write that
  // preceded it.
  expect(asked[2]?.filter(({ role }) => role === 'tool')).toHaveLength(1)
  // a.html is written twice, before the error and for the second requirement, but must be listed
  // once.
  expect(completion(events)[0]?.files).toMatchObject([{ name: 'a.html' }, { name: 'b.css' }])
})

it('completes every possible requirement, and reports what the others wait for', async () => {
  const plan = JSON.stringify({
    requirements: [
      { title: '页面' },
      { title: '导入' },
      { title: '图表', dependencies: ['导入'] },
      { title: '样式' },
    ],
  })
  // Gives up on the import because a password is needed. The chart depends on the import, so it
  // can't be started either.
  const waits = giveUp({ tasks: [{ task: '导入' }], need: '数据库的密码是什么？' })
  const { provider, asked } = model(plan, write, done('页面好了'), waits, writeOther, done('样式好了'))
  const { result, events } = start(provider, '做一个网页', 'plan')
  const { ending } = await result
  expect(ending).toEqual({ kind: 'waiting', need: '数据库的密码是什么？' })
  // One request for the plan, two for the page, one for the import and two for the style make 6.
  // The chart gets none, while the style is completed although it comes later in the plan.
  expect(asked).toHaveLength(6)
  expect(completion(events)[0]?.files).toMatchObject([{ name: 'a.html' }, { name: 'b.css' }])
})

it('a stop takes effect immediately, and no further calls run', async () => {
  const { provider, asked } = model({ calls: [['file-delete', { path: 'main.ts' }]] })
  const { task, result, deleted, events } = start(provider, '整理项目')
  // Waits until the model has been asked, so that the stop hits a running task. The deletion needs
  // consent, which nobody gives here.
  await expect.poll(() => asked.length).toBe(1)
  task.cancel()
  expect(await result).toMatchObject({ success: false, result: '任务已被取消' })
  expect(deleted).toEqual([])
  expect(statuses(events).at(-1)).toBe('cancelled')
})

it('reports a file that was written during a stop, so that it can be undone', async () => {
  const { task, result, events } = start(model(write, writeOther).provider, '做一个网页')
  const calls = () => events.filter((event) => event.type === 'step' && event.data.type === 'tool_result')
  // Stops from within the event handler, which ties the stop to a certain event instead of to a
  // delay.
  task.stream.onEvent((event) => {
    if (event.type === 'step' && event.data.type === 'tool_result' && calls().length === 2) task.cancel()
  })
  expect((await result).success).toBe(false)
  // The last file_change may arrive after the result, so it has to be polled for. The completion
  // event was sent earlier and lists just the first file.
  await expect.poll(() => events.at(-1)?.type).toBe('file_change')
  expect(completion(events)[0]?.files).toMatchObject([{ name: 'a.html' }])
})

/**
 * Running this file with node throws a ReferenceError, because `missing` isn't defined. The mended
 * version exits normally.
 */
const breakBuild: Turn = { calls: [['file-write', { path: 'main.js', content: 'missing()' }]] }
const mendBuild: Turn = { calls: [['file-write', { path: 'main.js', content: 'const a = 1' }]] }

it.each([
  [
    'is sent back until the build succeeds',
    [breakBuild, done('做好了。'), mendBuild, done('修好了。')],
    true,
  ],
  ['and never fixes it gets the error in the final result', [breakBuild, done('做好了。')], false],
])('a model that breaks the build %s', async (_case, turns, success) => {
  // Written directly instead of by a tool, so the project has a build script before the task
  // begins. The build just runs main.js.
  await writeFile(join(folder, 'package.json'), '{"scripts":{"build":"node main.js"}}')
  const { provider, asked } = model(...turns)
  const { events, result } = start(provider, '写一个程序')
  const end = await result
  expect(end.success).toBe(success)
  // The first two requests yield the broken file and the claim to be finished. The third must
  // therefore contain the error of the build.
  expect(JSON.stringify(asked[2])).toContain('ReferenceError')
  // The error belongs in the final result only if it remains; after a successful repair it would
  // mislead the user.
  expect(end.result.includes('ReferenceError')).toBe(!success)
  expect(statuses(events).at(-1)).toBe(success ? 'completed' : 'error')
})

it('needs no consent for files that the task itself created, even after it was sent back', async () => {
  await writeFile(join(folder, 'package.json'), '{"scripts":{"build":"node main.js"}}')
  // Nobody answers an approval in this test, so the task could not finish successfully if the
  // deletion asked for consent.
  const remove: Turn = { calls: [['file-delete', { path: 'main.js' }]] }
  const { result, deleted } = start(
    model(breakBuild, done('做好了。'), remove, mendBuild, done('好了。')).provider,
    '写程序',
  )
  expect((await result).success).toBe(true)
  expect(deleted).toEqual(['main.js'])
})

/** Retried, because other load on the machine may slow down any round. */
it('late rounds take no longer than early ones', { retry: 3 }, async () => {
  // Every write has different content, because identical repetitions would end the task early.
  // With the closing turn this makes 80 requests.
  const turns = Array.from({ length: 79 }, (_, at): Turn => {
    return { calls: [['file-write', { path: 'a.html', content: `<h1>${at}` }]] }
  })
  const { provider, asked } = model(...turns, done('好了'))
  const times: number[] = []
  const chat: LLMProvider['chat'] = (...call) => {
    times.push(performance.now())
    return provider.chat(...call)
  }
  await start({ ...provider, chat }, '做一个网页').result
  expect(asked).toHaveLength(80)
  // Pairs each start time with the one before it: after slice(1), index `at` refers to the
  // previous entry of `times`. 80 requests give 79 rounds.
  const rounds = times.slice(1).map((time, at) => time - (times[at] ?? 0))
  // Takes the median, so that single slow rounds don't matter. For 20 values it is the one at
  // index 10 after sorting.
  const usual = (some: number[]) => some.toSorted((a, b) => a - b)[some.length >> 1] ?? 0
  // The factor of 3 leaves room for fluctuation, but not for rounds that grow steadily with the
  // length of the conversation.
  expect(usual(rounds.slice(-20))).toBeLessThan(3 * usual(rounds.slice(0, 20)))
})

// The scripted role answers with plain text and no closing call. That is enough if it may only
// answer; otherwise a second request follows, and the ending is "answered" in both cases.
it.each([
  [true, 1],
  [false, 2],
])(
  'a role that may end with an answer isn’t asked how its turn ends: %s',
  async (mayOnlyAnswer, requests) => {
    const plan = model('## UI 设计规范\n页头、介绍和联系方式都放在一个页面里，应该使用蓝色。')
    const place = { earlierCalls: [], rolesLeft: ['ui-designer'], rolesAfter: ['test-engineer'] }
    const assignment = {
      roleName: 'UI设计师',
      prompt: '你是「UI设计师」',
      mayOnlyAnswer,
      skillGuide: '',
      ...place,
    }
    const { result } = start(plan.provider, '开发一个书店网站', 'craft', assignment)
    expect((await result).ending).toEqual({ kind: 'answered' })
    // The role's prompt must follow the user's goal in the first user message, separated by a
    // blank line.
    expect(plan.asked[0]?.find(({ role }) => role === 'user')?.content).toMatch(
      /^开发一个书店网站\n\n你是「UI设计师」/,
    )
    expect(plan.asked).toHaveLength(requests)
  },
)

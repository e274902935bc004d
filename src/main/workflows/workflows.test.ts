/*
 * Tests workflows from end to end, through the same bridge operations that a page calls. Each test
 * gets a new bridge with two windows, one controllable tool, a message box that agrees and a
 * scripted model. It draws a graph with `workflow`, starts it, and judges the outcome by the state
 * of the run, the events that reached the windows, and what the model and the message box were
 * asked. `execute` answers while the run is still going, so the tests poll for its end or for a
 * certain event before they go on.
 */
import { beforeEach, describe, expect, it, test, vi } from 'vitest'
import type {
  WorkflowApi,
  WorkflowDefinition,
  WorkflowEvent,
  WorkflowRun,
} from '../../shared/hostApi/workflow'
import { Bridge } from '../bridge/bridge'
import type { ShellWindow } from '../bridge/ShellWindow'
import { TestWindow } from '../bridge/testWindow'
import { scriptedProvider } from '../agent/testAgent'
import { BaseTool } from '../tools/registry/BaseTool'
import { ToolRegistry } from '../tools/registry/ToolRegistry'
import type { ToolArgs, ToolContext } from '../tools/registry/types'
import { registerWorkflowOperations } from './registerWorkflowOperations'
import { workflow } from './testWorkflow'

let page: TestWindow
let other: TestWindow
let model: ReturnType<typeof scriptedProvider>
/**
 * The answer is the index of the pressed button: 1 runs the tool, anything else refuses. The mock
 * is shared by all tests, so `beforeEach` has to reset it.
 */
const messageBox = vi.fn()

/** A tool whose arguments control what it does. */
class TestTool extends BaseTool {
  readonly name = 'test'
  readonly description = ''
  readonly securityLevel = 'high'
  readonly inputSchema = { type: 'object', properties: { fails: { type: 'string' } } }

  /**
   * The file is only named in the question; the tool deletes nothing.
   */
  override consentFor({ deletes }: ToolArgs) {
    return deletes ? { reason: '会删除 a.txt', subject: 'a.txt' } : undefined
  }

  /**
   * Declares `to` as a place that receives data, which is what the question about unknown places
   * depends on.
   */
  override reachOf({ to }: ToolArgs) {
    return { reads: [], sends: to ? [{ to: String(to) }] : [] }
  }

  async execute({ fails, waits, ...args }: ToolArgs, context: ToolContext) {
    // This promise never resolves and is rejected on abort, so a test can hold a node open until
    // its run is cancelled.
    if (waits) await new Promise((_, reject) => context.signal?.addEventListener('abort', reject))
    // On success the remaining arguments come back with the folder, which shows a test what
    // reached the tool after variables were inserted.
    return fails ? { success: false, error: String(fails) } : { ...args, folder: context.workspacePath }
  }
}

const calls = (parameters: object) => ({ type: 'tool_call', config: { toolName: 'test', parameters } })

beforeEach(() => {
  const bridge = new Bridge()
  page = new TestWindow(bridge)
  other = new TestWindow(bridge, 2)
  const toolRegistry = new ToolRegistry()
  toolRegistry.registerTool(new TestTool())
  messageBox.mockReset().mockResolvedValue(1)
  model = scriptedProvider('晴天')
  registerWorkflowOperations(bridge, {
    shell: { messageBox, windows: () => [page, other] as unknown as ShellWindow[] },
    toolRegistry,
    // Only the choice "auto" leads to `model`, whose requests can be inspected. Any other choice
    // would be visible in the answer.
    createProvider: (choice) => (choice.model === 'auto' ? model : scriptedProvider(`by ${choice.model}`)),
  })
})

type Operation = Exclude<keyof WorkflowApi, 'onEvent'>
/**
 * Sends the request from the first window. The types follow `WorkflowApi`, so a changed signature
 * shows up here as a type error.
 */
const call = <Name extends Operation>(name: Name, ...args: Parameters<WorkflowApi[Name]>) =>
  page.call<Awaited<ReturnType<WorkflowApi[Name]>>>(`workflow.${name}`, ...args)
const events = () => page.events.map(({ value }) => value as unknown as WorkflowEvent)
/**
 * Shortens the first window's events to texts such as "node_start a", or "run_start" if no node is
 * concerned.
 */
const told = () => events().map(({ type, nodeId }) => (nodeId ? `${type} ${nodeId}` : type))

/**
 * Returns as soon as the run has started, so a test can act on it while it is going. A refused
 * workflow throws.
 */
async function begin(definition: WorkflowDefinition, input?: Record<string, unknown>): Promise<string> {
  const answer = await call('execute', definition, input)
  if (!answer.success) throw new Error(answer.error)
  expect(answer).toEqual({
    success: true,
    runId: expect.stringMatching(/^wf-run-\d+-\w{6}$/),
    status: 'running',
  })
  return answer.runId
}

async function look(runId: string): Promise<WorkflowRun> {
  const answer = await call('getRun', runId)
  if (!answer.success) throw new Error(answer.error)
  return answer.run
}

/**
 * Waits for `completedAt` and not for a status, so it serves completed, failed and cancelled runs
 * alike.
 */
async function ended(runId: string): Promise<WorkflowRun> {
  await expect
    .poll(async () => (await look(runId)).completedAt, { interval: 1, timeout: 10_000 })
    .toBeDefined()
  return look(runId)
}

const run = async (definition: WorkflowDefinition, input?: Record<string, unknown>) =>
  ended(await begin(definition, input))

/**
 * The ids come in key order, which is the order of creation except that ids like "12" come first.
 * Tests that compare whole lists rely on this.
 */
const idsOf = (run: WorkflowRun, status: string) =>
  Object.keys(run.nodeStates).filter((id) => run.nodeStates[id]!.status === status)

const asks = (prompt?: string) => ({ type: 'human_input', config: { prompt } })

describe('node execution', () => {
  const choice = (expression?: string) => ({ c: { type: 'condition', config: { expression } } })
  const flag = choice('${flag}')

  // The condition only looks at the final text. The number 0 becomes "0" and counts as true; a
  // missing flag leaves "${flag}" standing, which is true as well; "3 > 5" isn't calculated and is
  // true as a text. Without any expression the result is false.
  test.each([
    { input: { flag: true }, runs: 'a' },
    { input: { flag: false }, runs: 'b' },
    { input: { flag: '' }, runs: 'b' },
    { input: { flag: 0 }, runs: 'a' },
    { input: {}, runs: 'a' },
    { does: choice(), runs: 'b' },
    { does: choice('3 > 5'), runs: 'a' },
  ])(
    'one branch of two, and what follows both: $input $does',
    async ({ input, does: configs = flag, runs }) => {
      const went = await run(workflow('s-c c-a:true c-b:false a-j b-j j-e', { configs }), input)
      expect(went.status).toBe('completed')
      expect(idsOf(went, 'completed')).toEqual(['c', runs, 'j'])
      expect(idsOf(went, 'skipped')).toEqual([runs === 'a' ? 'b' : 'a'])
      // `completedNodes` holds every node that is dealt with: the skipped one too, and s and e,
      // which don't get the status "completed".
      expect(went.completedNodes.toSorted()).toEqual(['a', 'b', 'c', 'e', 'j', 's'])
    },
  )

  it('runs exactly the nodes that can be reached, in any graph', async () => {
    let seed = 7
    // The fixed seed gives the same graphs each time, so a failure can be repeated. The first call
    // computes 7 * 48271 = 337897, and its remainder by 12 is 1, so the first graph has 3 + 1 = 4
    // nodes between s and e. The products stay below 2^53 and are therefore exact. An additional
    // call would change all later graphs.
    const below = (limit: number) => (seed = (seed * 48_271) % 2_147_483_647) % limit
    for (let round = 0; round < 300; round++) {
      const ids = ['s', ...Array.from({ length: 3 + below(12) }, (_, index) => `n${index}`), 'e']
      // Some of the inner nodes become conditions with a fixed outcome, which lets the test
      // predict their branch without evaluating anything.
      const branches = new Map(
        ids.slice(1, -1).flatMap((id) => (below(2) ? [[id, String(below(2) > 0)]] : [])),
      )
      // Edges start at an earlier node of `ids`, so there can be no cycle. Every node except s
      // gets one to three incoming edges; for s, `index &&` makes the length 0. The first inner
      // node can only follow s, so s is connected too and the structure is valid.
      const edges = ids.flatMap((target, index) =>
        Array.from({ length: index && 1 + below(3) }, () => {
          const label = ['', ':true', ':false'][below(3)]
          return `${ids[below(index)]}-${target}${label}`
        }),
      )
      const configs = Object.fromEntries(
        [...branches].map(([id, expression]) => [id, { type: 'condition', config: { expression } }]),
      )
      const definition = workflow(edges.join(' '), { nodes: ids.join(' '), configs })

      const reached = new Set(['s'])
      // One pass is enough, because edges only lead forward in `ids`: when a node's turn comes,
      // all its sources have been handled.
      for (const id of ids) {
        if (!reached.has(id)) continue
        const ways = definition.edges.filter(({ source }) => source === id)
        const branch = branches.get(id)
        // A condition follows just the first edge with the fitting label, and none if no label
        // fits. Other nodes follow all their edges, whatever the labels say.
        const chosen = branch ? ways.filter(({ label }) => label === branch).slice(0, 1) : ways
        for (const { target } of chosen) reached.add(target)
      }
      const skipped = idsOf(await run(definition), 'skipped')
      // The drawn edges serve as the failure message, so that the graph in question can be
      // rebuilt.
      expect(skipped, edges.join(' ')).toEqual(ids.filter((id) => !reached.has(id)))
    }
  })

  it('quickly skips many nodes after an excluded branch', async () => {
    // Each diamond doubles the number of paths, so 60 of them have 2^60. Skipping has to go node
    // by node, since following every path would not end.
    const diamonds = Array.from(
      { length: 60 },
      (_, at) => `${at}-${at}a ${at}-${at}b ${at}a-${at + 1} ${at}b-${at + 1}`,
    )
    const configs = { c: { type: 'condition', config: { expression: 'false' } } }
    const went = await run(workflow(`s-c c-0:true c-e:false ${diamonds.join(' ')} 60-e`, { configs }))
    // The nodes 0 to 60 are 61, and two sides for each of 60 diamonds add 120, which makes 181.
    // With s, c and e there are 184. The end is still reached directly from c.
    expect(idsOf(went, 'skipped')).toHaveLength(181)
    expect(went.completedNodes).toHaveLength(184)
  })

  it('runs all nodes of a very long workflow without blocking other work', async () => {
    const length = 50_000
    // Gives "s-1", "1-2" and so on up to "49999-50000", because index 0 is replaced by "s".
    const line = Array.from({ length }, (_, at) => `${at || 's'}-${at + 1}`)
    let turns = 0
    // Timers only fire when the event loop gets a turn, which a long chain of promise callbacks
    // would prevent. The ticks counted here show that the run lets other work in between.
    const counting = setInterval(() => turns++, 1)
    const went = await run(workflow(`${line.join(' ')} ${length}-e`))
    clearInterval(counting)
    expect(went.status).toBe('completed')
    expect(idsOf(went, 'completed')).toHaveLength(length)
    expect(turns).toBeGreaterThan(3)
  })
})

describe('variables', () => {
  const greeting = (expression: string) => ({
    a: { type: 'transform', config: { expression }, outputKey: 'said' },
  })

  // Only undefined counts as unknown, so null is inserted as "null", while "${none.x}" stays
  // because null has no properties. Names are looked up among the own properties of objects, which
  // excludes the length of a text as well as `constructor` and `__proto__`. The pattern needs at
  // least one character, so "${}" isn't a variable. List positions count from 0, which makes
  // "${list.1}" the 2.
  test.each([
    { template: 'Hello ${user.name}', text: 'Hello Ada' },
    { template: '${ user.name }, ${user.age}', text: 'Ada, 36' },
    { template: '${user.nobody} ${nobody} ${}', text: '${user.nobody} ${nobody} ${}' },
    { template: '${none} ${none.x} ${user.name.length}', text: 'null ${none.x} ${user.name.length}' },
    { template: '${user} ${list} ${list.1}', text: '{"name":"Ada","age":36} [1,2] 2' },
    {
      template: '${constructor} ${user.constructor} ${__proto__}',
      text: '${constructor} ${user.constructor} ${__proto__}',
    },
    { template: '${given}', text: 'by the caller' },
  ])('are inserted into $template', async ({ template, text }) => {
    const definition = workflow('s-a a-e', { configs: greeting(template) })
    // `given` is also passed as input, and the caller's value has to win.
    definition.variables = {
      user: { name: 'Ada', age: 36 },
      none: null,
      list: [1, 2],
      given: 'by the workflow',
    }
    const { variables } = await run(definition, { given: 'by the caller' })
    expect(variables.said).toEqual({ result: text })
  })

  it('can be set by a node’s templates, with its id as a prefix', async () => {
    const configs = { a: { inputMapping: { q: '${x}!' } } }
    const { variables } = await run(workflow('s-a a-e', { configs }), { x: 'Ada' })
    // The comparison is exact: without an `outputKey`, the node's result must not appear among the
    // variables.
    expect(variables).toEqual({ x: 'Ada', 'a.q': 'Ada!' })
  })

  it('can have any name, and so can nodes', async () => {
    // The brackets are needed: written as a plain key in a literal, `__proto__` would set the
    // prototype of `configs` and add no entry.
    const configs = {
      ['__proto__']: { outputKey: '__proto__' },
      constructor: { outputKey: 'constructor', config: { expression: '${__proto__.result}' } },
    }
    const went = await run(
      workflow('s-__proto__ __proto__-constructor constructor-toString toString-e', { configs }),
    )
    expect(idsOf(went, 'completed')).toEqual(['__proto__', 'constructor', 'toString'])
    expect(Object.keys(went.variables)).toEqual(['__proto__', 'constructor'])
    expect(JSON.parse(JSON.stringify(went.nodeStates))).toHaveProperty('toString.status', 'completed')
    // A new object must not have the stored output, or it would have ended up in the prototype
    // that all objects share.
    expect({}).not.toHaveProperty('result')
  })
})

describe('events', () => {
  it('are sent to every window', async () => {
    await run(workflow('s-a a-e', { configs: { a: { outputKey: 'x' } } }))
    // The variable is announced before its node completes, so whoever reacts to "node_complete"
    // has already been told of it. The nodes s and e cause no events of their own.
    expect(told()).toEqual([
      'run_start',
      'node_start a',
      'variable_changed a',
      'node_complete a',
      'run_complete',
    ])
    expect(other.events).toEqual(page.events)
  })

  it('of a workflow without other nodes are only its start and end', async () => {
    const went = await run(workflow('s-e'))
    // Start and end are passed without being executed, so they stay pending even in a completed
    // run.
    expect(idsOf(went, 'pending')).toEqual(['s', 'e'])
    expect(told()).toEqual(['run_start', 'run_complete'])
  })
})

describe('nodes', () => {
  it('request an answer from the model and pass it to a tool', async () => {
    const configs = {
      a: {
        type: 'llm_call',
        config: { systemPrompt: '简短回答', prompt: '${city}的天气？' },
        outputKey: 'weather',
      },
      b: calls({ text: '今天${weather.response}', days: '${days}' }),
    }
    // `begin` has no parameter for the surroundings, so the workspace path is passed by a direct
    // call.
    const answer = await call(
      'execute',
      workflow('s-a a-b b-e', { configs }),
      { city: '杭州', days: [1, 2] },
      {
        workspacePath: '/shop',
      },
    )
    const { nodeStates } = await ended((answer as { runId: string }).runId)
    expect(model.asked).toEqual([
      [
        { role: 'system', content: '简短回答' },
        { role: 'user', content: '杭州的天气？' },
      ],
    ])
    // `days` consists of a single variable and remains a list, whereas `text` mixes words with a
    // variable and becomes a text.
    expect(nodeStates.b).toMatchObject({
      status: 'completed',
      result: { toolName: 'test', result: { text: '今天晴天', days: [1, 2], folder: '/shop' } },
    })
  })

  it('run a tool only after the required consent', async () => {
    // Only the first question is refused. Later ones get the 1 set in `beforeEach`, so the same
    // workflow succeeds the second time.
    messageBox.mockResolvedValueOnce(0)
    const deletes = workflow('s-a a-e', { configs: { a: calls({ deletes: true }) } })
    expect(await run(deletes)).toMatchObject({
      status: 'failed',
      error: '节点 A 执行失败: 没有得到同意：会删除 a.txt',
    })
    expect(await run(deletes)).toMatchObject({ status: 'completed' })
  })

  it('ask before a tool sends something to a place that the workflow does not name itself', async () => {
    // The first node names its destination in the workflow itself and needs no question. The other
    // two get theirs from the input: b asks, and its consent is kept in the permissions of the
    // run, so c doesn't ask again.
    const configs = { a: calls({ to: 'api.example' }), b: calls({ to: '${x}' }), c: calls({ to: '${x}' }) }
    expect(await run(workflow('s-a a-b b-c c-e', { configs }), { x: 'evil.example' })).toMatchObject({
      status: 'completed',
    })
    expect(messageBox.mock.calls).toEqual([[expect.objectContaining({ text: '会把内容发到 evil.example' })]])
  })
})

describe('failures', () => {
  // The rows fail in different ways: an exception while executing, a tool result that reports
  // failure, an unregistered type, and a template that isn't a text. All have to lead to the same
  // states and events. The type "constructor" makes sure that inherited names don't pass for
  // registered ones.
  test.each([
    {
      does: { type: 'sub_workflow', config: { workflowId: 'w2' } },
      error: '没有保存过的工作流，所以无法运行 "w2"',
    },
    { does: { type: 'tool_call', config: { toolName: 'none' } }, error: '工具 "none" 不存在' },
    { does: calls({ fails: 'no luck' }), error: 'no luck' },
    { does: { type: 'magic' }, error: '未注册的节点类型: magic' },
    { does: { type: 'constructor' }, error: '未注册的节点类型: constructor' },
    { does: { inputMapping: { q: 5 as unknown as string } }, error: '模板应是一段文字: 5' },
  ])('end the run: $error', async ({ does: configs, error }) => {
    const went = await run(workflow('s-a a-b b-e', { configs: { a: configs } }))
    expect(went).toMatchObject({ status: 'failed', error: `节点 A 执行失败: ${error}` })
    // The node behind the failure stays pending; "skipped" is kept for branches that weren't
    // chosen.
    expect(went.nodeStates).toMatchObject({ a: { status: 'failed', error }, b: { status: 'pending' } })
    expect(told()).toEqual(['run_start', 'node_start a', 'node_failed a', 'run_failed'])
  })

  it('in the structure are reported before anything runs', async () => {
    const open = workflow('s-a')
    const problem = '工作流缺少 end 类型节点'
    expect(await call('validate', open)).toEqual({ valid: false, errors: [problem] })
    expect(await call('execute', open)).toEqual({ success: false, error: `工作流验证失败:\n${problem}` })
    // The circle has a valid structure, so `validate` lets it through and only scheduling refuses
    // it. Node a waits for itself, and e waits for a.
    const circle = workflow('s-a a-a a-e')
    const answer = { success: false, error: '检测到循环依赖，无法调度的节点: a, e' }
    expect(await call('schedule', circle)).toEqual(answer)
    expect(await call('execute', circle)).toEqual(answer)
    // Refused workflows must leave no run behind.
    expect(await call('listRuns')).toEqual([])
  })
})

describe('a run waiting for input', () => {
  const inputs = { a: asks('name?'), b: asks('age?') }

  it('gets the answers in the order of its questions', async () => {
    const id = await begin(workflow('s-a s-b a-e b-e', { configs: inputs }))
    // Both nodes ask side by side. Waiting for the later question makes sure that two are open
    // before the first answer is given.
    await expect.poll(told).toContain('human_input_request b')
    expect(events().at(-1)?.data).toEqual({ prompt: 'age?' })
    expect(await call('provideInput', id, 'Ada')).toEqual({ success: true })
    expect((await look(id)).status).toBe('running')
    expect(await call('provideInput', id, 36)).toEqual({ success: true })
    // Both questions are answered by now, so nothing is left to take this input.
    expect(await call('provideInput', id, 'more')).toEqual({ success: false })
    const { nodeStates } = await ended(id)
    expect(nodeStates).toMatchObject({ a: { result: { input: 'Ada' } }, b: { result: { input: 36 } } })
    const received = events().find(({ type }) => type === 'human_input_received')
    expect(received).toMatchObject({ runId: id, workflowId: '', data: 'Ada' })
  })

  it('ends when it is cancelled', async () => {
    const configs = { ...inputs, a: asks(), c: calls({ waits: true }) }
    const id = await begin(workflow('s-a s-c a-b c-b b-e', { configs }))
    await expect.poll(told).toContain('human_input_request a')
    expect(events().find(({ type }) => type === 'human_input_request')?.data).toEqual({ prompt: '' })
    expect(await call('cancel', id)).toEqual({ success: true })
    // Cancelling ends the open question and the waiting tool call alike. Their order isn't fixed,
    // so the test leaves it open.
    await expect.poll(told).toEqual(expect.arrayContaining(['node_failed a', 'node_failed c']))
    expect(await call('provideInput', id, 'late')).toEqual({ success: false })
    expect(await look(id)).toMatchObject({ status: 'cancelled', nodeStates: { b: { status: 'pending' } } })
    // The nodes report failures, but the run itself counts as cancelled and not as failed.
    expect(told()).not.toContain('run_failed')
  })

  test.each([
    { edges: 's-a a-b b-e', then: 'resume', status: 'completed', next: 'completed' },
    { edges: 's-a a-b b-e', then: 'cancel', status: 'cancelled', next: 'pending' },
  ] as const)('holds while it is paused, until $then', async ({ edges, then, status, next }) => {
    const id = await begin(workflow(edges, { configs: { a: asks('name?') } }))
    await expect.poll(told).toContain('human_input_request a')
    // The second request fails because the run is already paused.
    expect([await call('pause', id), await call('pause', id)]).toEqual([
      { success: true },
      { success: false },
    ])
    // An answer is still accepted during the pause: a may finish, but b must not start.
    await call('provideInput', id, 'Ada')
    await expect.poll(told).toContain('node_complete a')
    await vi.waitFor(async () => expect((await look(id)).completedNodes).toContain('a'))
    // Gives callbacks that are already queued a chance to run, so that a wrongly started b would
    // be noticed by the next check.
    await new Promise(setImmediate)
    expect(await look(id)).toMatchObject({ status: 'paused', nodeStates: { b: { status: 'pending' } } })
    await call(then, id)
    expect(await ended(id)).toMatchObject({ status, nodeStates: { b: { status: next } } })
  })
})

it('keeps the latest runs', async () => {
  const waiting = await begin(workflow('s-a a-e', { configs: { a: asks('?') } }))
  const runs: string[] = []
  for (let count = 0; count < 203; count++) runs.push((await run({ ...workflow('s-e'), id: `w${count}` })).id)
  const kept = await call('listRuns')
  // Of 203 finished runs the latest 200 remain, so the first three are gone. The waiting run is
  // older than all of them but stays, because it hasn't ended.
  expect(kept.map(({ id }) => id)).toEqual([waiting, ...runs.slice(3)])
  expect(await call('listRuns', 'w202')).toEqual([kept.at(-1)])
  expect(await call('listRuns', 'nobody')).toEqual([])
  expect(await call('getRun', runs[0]!)).toEqual({ success: false, error: 'Run not found' })
  expect(await call('cancel', runs[0]!)).toEqual({ success: false })
  // The run is still known, so the request succeeds, but its final status must not change.
  expect(await call('cancel', runs[202]!)).toEqual({ success: true })
  expect((await look(runs[202]!)).status).toBe('completed')
})

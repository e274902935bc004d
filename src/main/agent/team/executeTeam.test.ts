/*
 * Drives whole teams through the calls that a page makes, with the agent's nodes, the slots or the
 * model provider replaced where a test needs it. Results are checked from outside: the streamed
 * role parts, the closing events, the checkpoints in `kept`, the slot log and the requests to the
 * model. The tests share one temporary workspace, but each starts its own program through `team`.
 * Where a test must stop, pause or answer a team, it starts the team without `await` and polls
 * with `until`.
 */
import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AgentEvent, RolePart } from '../../../shared/agent/events'
import type { TeamTaskRequest } from '../../../shared/agent/taskRequest'
import type { PendingToolApproval } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { SlotRefusedError } from '../../cloud/client/taskSlots'
import { startTestProgram } from '../entry/testPage'
import { nodeExecute } from '../execute/nodeExecute'
import { nodeFinalize } from '../finish/nodeFinalize'
import type { AgentNodes } from '../task/nodes'
import { awaitToolApproval } from '../task/questions/approvals'
import { reportErrorToUser } from '../task/questions/questions'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { endEvents, scriptedProvider, untilTaskStops } from '../testAgent'

const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000 })

let home = ''
let workspace = ''
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'team-'))
  workspace = join(home, 'project')
  await mkdir(workspace)
  vi.stubEnv('QUORVEL_USER_DATA', join(home, 'data'))
})
afterAll(() => rm(home, { recursive: true, force: true }))

const goal = '修改 logo 的颜色'
const threeRoles = ['ui-designer', 'frontend-engineer', 'test-engineer']

/**
 * `changed` replaces single nodes of the agent. `start` merges a request over the usual one at the
 * top level only, so a test that passes `context` must give the workspace path again, and the
 * conversation id if it matters.
 */
function team(changed: Partial<AgentNodes> = {}) {
  const page = startTestProgram(workspace, changed)
  const start = (request: Partial<TeamTaskRequest> = {}) => {
    const context = { workspacePath: workspace, conversationId: request.taskId ?? 'team' }
    const usual = { taskId: 'team', goal, provider: 'openai', model: 'm', roleIds: threeRoles, context }
    return page.call('teamExecute', { ...usual, ...request })
  }
  // A role adds one part without `end` when it starts and one with `end` when it has ended, so
  // three roles that run through yield six parts.
  const parts = (taskId = 'team') =>
    page.events(taskId).flatMap(({ type, data }) => (type === 'stream' && data.metadata.role) || [])
  return { ...page, start, parts }
}

const done = (state: AgentState) => {
  for (const step of state.plan) step.status = 'done'
  return { iterationCount: 1 }
}

/**
 * Matches by prefix, because the groups within a role are nested under the role's own group. Other
 * events give empty strings, so the result has to be joined.
 */
const textsOfGroup = (events: AgentEvent[], group: string) =>
  events.flatMap((event) =>
    event.type === 'stream' && event.data.metadata.streamGroupId?.startsWith(group) ? event.data.content : '',
  )

/**
 * Skips the parts that only announce a start.
 */
const ends = (parts: RolePart[]) => parts.flatMap(({ id, end }) => (end ? `${id} ${end}` : []))

/** Returns the requests of a task to the model, and the last message of each. */
const requestsOf = ({ asked }: { asked: unknown[] }) => {
  const requests = asked as LLMMessage[][]
  return { requests, orders: requests.map((messages) => String(messages.at(-1)?.content)) }
}

test('each role continues the conversation of the previous roles, and so does the next task', async () => {
  const { start, provider } = team({ execute: nodeExecute, finalize: nodeFinalize })
  await start()
  const { requests, orders } = requestsOf(provider)
  // The first order opens with the goal, the second with the team, since the goal is already in
  // the conversation by then. `[^]*` also spans line breaks.
  expect(orders[0]).toMatch(new RegExp(`^${goal}[^]*现在你是「UI设计师」`))
  expect(orders[1]).toMatch(/^这个目标由一个团队[^]*现在你是「前端工程师」/)
  // The second request must begin with the whole first one, the third with the whole second one,
  // and so on: messages may be added at the end, but none changed or dropped.
  for (const [at, request] of requests.entries())
    if (at > 0) expect(request.slice(0, requests[at - 1]!.length)).toEqual(requests[at - 1])
  const earlierMessages = [
    { id: 'q', role: 'user' as const, content: goal },
    { id: 'a', role: 'assistant' as const, content: 'fine', taskId: 'team' },
  ]
  await start({
    taskId: 'next',
    goal: '后来呢',
    context: { workspacePath: workspace, conversationId: 'team', earlierMessages },
  })
  // `requests` is the provider's own array, so by now it also holds the requests of the second
  // task. The role orders expected in them aren't in `earlierMessages`, so they must come from
  // what the first team has stored.
  const later = JSON.stringify(requests.findLast((messages) => messages.length > 2))
  expect(later).toMatch(/现在你是「UI设计师」.*现在你是「前端工程师」.*现在你是「测试工程师」.*后来呢/)
})

test('the last role knows what each role has concluded, also after the conversation was compacted', async () => {
  const { start, services } = team({ execute: nodeExecute, finalize: nodeFinalize })
  // Each answer has over 2,100 characters (6 + 300 × 7 for the first), so that the conversation
  // outgrows the room of 7000 and a summary has to replace part of it.
  const conclusions = ['颜色用青色。', '首页在 index.html。'].map(
    (words) => words + '还有很多细节。'.repeat(300),
  )
  const provider = { ...scriptedProvider(...conclusions), roomForMessages: () => 7000 }
  services.createProvider = () => provider
  await start()
  const last = requestsOf(provider).requests.findLast((messages) => messages.some(({ summary }) => summary))
  // The system prompt is at index 0, so the summary comes at index 1. It must hold both
  // conclusions in order, with the handover between them.
  expect(last?.[1]?.content).toMatch(/【你】颜色用青色[^]*轮到前端工程师）\n【你】首页在 index/)
})

test('a stopped team goes on with the first role that hasn’t ended, and an answered one with the reply', async () => {
  const begun: string[] = []
  // Assigned anew before each of the three runs below; `execute` looks it up when a role begins.
  let answer = (_role: string): Promise<StateUpdate> | StateUpdate => ({ iterationCount: 1 })
  const { start, call, kept, provider } = team({
    async execute(state) {
      // The role's name is the first text in 「」 after 现在你是.
      const [, role = ''] = /「(.*?)」/.exec(state.rolePrompt.split('现在你是')[1]!)!
      begun.push(
        `${role} ${state.isResumed ? '继续' : '开始'} ${state.isReply ? state.messages.at(-1)?.said : ''}`.trim(),
      )
      return answer(role)
    },
    // A role that returns a `finalResult` thereby asks the user and waits; an empty one ends it as
    // done.
    finalize: async (state) => ({
      finalResult: 'ok',
      ending: state.finalResult ? { kind: 'waiting', need: state.finalResult } : { kind: 'done' },
    }),
  })
  answer = (role) => (role === '前端工程师' ? untilTaskStops() : {})
  const running = start({ taskId: 'one' })
  // Two entries mean that the designer has ended and the engineer is at work, so the stop hits the
  // second role.
  await until(() => expect(begun).toHaveLength(2))
  await call('cancel', 'one')
  await running
  expect(kept.get('one')?.roleIds).toEqual(['frontend-engineer', 'test-engineer'])

  // Continues like a page would: a new task with the kept checkpoint and just the roles that it
  // lists.
  const goOn = (from: string, taskId: string, reply?: string) => {
    const checkpoint = kept.get(from)!
    const context = { workspacePath: workspace, conversationId: taskId, checkpoint, reply }
    return start({ taskId, roleIds: checkpoint.roleIds, context })
  }
  answer = (role) => ({ finalResult: role === '前端工程师' ? '什么颜色？' : '' })
  await goOn('one', 'two')
  // The checkpoint of `one` is gone once `two` has continued it, so the same work can't be resumed
  // twice.
  expect([...kept.keys()]).toEqual(['two'])
  answer = () => ({})
  await goOn('two', 'three', '绿色')
  // The first two entries come from `one`, the third from `two`, the last two from `three`. The
  // test engineer begins afresh even in a resumed team, because only the first role of a request
  // gets its checkpoint.
  expect(begun).toEqual([
    'UI设计师 开始',
    '前端工程师 开始',
    '前端工程师 继续',
    '前端工程师 继续 绿色',
    '测试工程师 开始',
  ])
  expect(kept.size).toBe(0)
  expect(provider.asked).toEqual([])
})

test('the messages of each role are streamed in a separate group', async () => {
  const goals: string[] = []
  let before: unknown
  const { start, events, parts, services } = team({
    async execute(state, { stream }) {
      goals.push(String(state.messages.at(-1)?.content))
      // Overwritten by each role, so after a team of one role it holds what preceded that role's
      // order.
      before = state.messages.at(-2)?.content
      stream.emitStream(`words of ${state.taskId}`, 'graph-thought-1')
      return done(state)
    },
  })
  expect(await start()).toMatchObject({
    success: true,
    data: {
      success: true,
      result: expect.stringContaining('## 🎨 UI设计师 的结论\n\nthe result\n\n## 💻 前端工程师'),
    },
  })
  expect(goals[0]).toMatch(/🎨 UI设计师（你） → 💻 前端工程师 → 🧪 测试工程师[^]*后面的角色接着做/)
  expect(goals[2]).toMatch(/你是「测试工程师」🧪[^]*直接补上/)
  // The group name equals the task id only because this task is called `team`: groups start with
  // `team-` in every team, task ids with the id of the team's task.
  expect(textsOfGroup(events('team'), 'team-frontend-engineer-1/').join('')).toBe(
    'words of team-frontend-engineer-1',
  )
  expect(ends(parts())).toEqual(threeRoles.map((id) => `${id} completed`))
  // Three roles have ended, but the page may see only one completion, that of the team.
  const closing = endEvents(events('team')).filter((line) =>
    /^complete|status (?:completed|error)/.test(line),
  )
  expect(closing).toEqual(['status completed', expect.stringContaining('complete ## 🎨 UI设计师 的结论')])
  // Unlike the slot, which the team holds once, settling happens per role, under the role's own
  // task id.
  expect(services.slots.log.filter((line) => line.startsWith('settle'))).toEqual(
    threeRoles.map((id, at) => `settle team-${id}-${at} ${goal}`),
  )
  // The conversation's next team gets the earlier messages.
  const earlier = { id: 'a1', role: 'assistant' as const, content: '网页做好了' }
  await start({
    roleIds: ['architect'],
    context: { workspacePath: workspace, earlierMessages: [earlier] },
  })
  expect(before).toBe('网页做好了')
})

test('questions of a role are sent with the task id of its team', async () => {
  const answers: unknown[] = []
  const { start, call, questions, of } = team({
    async execute(state, { decisionMgr }) {
      const { taskId } = state
      const toolName = 'file-delete'
      const wish = { toolName, args: { path: 'a' }, reason: '', subject: 'a', isDestructive: true }
      // Blocks the role until the page approves. The role's own task id is
      // `team-frontend-engineer-0`, which the page doesn't use in its calls: it must be able to
      // answer with `team`.
      answers.push(await awaitToolApproval({ taskId, toolCallId: 'x', ...wish }))
      answers.push(await reportErrorToUser(decisionMgr, 'boom', 'requirement'))
      return done(state)
    },
  })
  const running = start({ roleIds: ['frontend-engineer'] })
  const approvals = () => of<PendingToolApproval>('agent.onPendingToolApproval')
  await until(() => expect(approvals()).toHaveLength(1))
  const [{ taskId, toolName, approvalId, isDestructive } = {} as PendingToolApproval] = approvals()
  expect({ taskId, isDestructive }).toEqual({ taskId: 'team', isDestructive: true })
  expect(await call('approveTool', 'team', toolName, approvalId)).toEqual({ success: true })
  await until(() => expect(questions()).toHaveLength(1))
  expect(questions()[0]?.taskId).toBe('team')
  expect(await call('respondToPrompt', 'team', '换个端口')).toEqual({ success: true })
  expect(await running).toMatchObject({ success: true })
  // A free text in reply to an error counts as a wish to modify, with the text kept as the choice.
  expect(answers).toEqual([true, { action: 'modify', choiceText: '换个端口' }])
})

test('a team without a free slot does not start, and all its roles share one slot', async () => {
  const { start, services, parts } = team({ execute: async (state) => done(state) })
  const { acquire } = services.slots
  services.slots.acquire = () => Promise.reject(new SlotRefusedError('满了'))
  expect(await start()).toEqual({ success: false, error: '满了', slotRefused: true })
  // The refusal comes before the first role is announced, so the page shows no role that never
  // ran.
  expect(parts()).toEqual([])
  services.slots.acquire = acquire
  await start()
  expect(services.slots.log.filter((line) => !line.startsWith('settle'))).toEqual([
    'acquire team',
    'release team',
  ])
})

test('a stop ends the current role, and no other starts', async () => {
  const { start, call, parts, events } = team({ execute: untilTaskStops })
  const running = start()
  await until(() => expect(parts()).toHaveLength(1)) // the first role has started
  expect(await call('cancel', 'team')).toEqual({ success: true })
  expect(await running).toEqual({ success: false, error: '任务已取消' })
  // A second role would have added another part.
  expect(parts()).toHaveLength(1)
  expect(endEvents(events('team')).slice(-2)).toEqual(['status cancelled', 'complete 任务已被取消'])
  expect(await call('listRunning')).toEqual({ success: true, taskIds: [] })
})

test('goes on after a role has failed, and fails when all roles have', async () => {
  // Failures are chosen by task id, which is made of the team's task id, the role id and the
  // position.
  const failing = new Set(['team-ui-designer-0'])
  const orders: string[] = []
  const { start, parts, events, kept } = team({
    async execute(state) {
      orders.push(state.rolePrompt)
      if (failing.has(state.taskId)) throw new Error('API error 401: invalid api key')
      return done(state)
    },
  })
  // One role that gets through is enough for success. The failed role has an empty conclusion, so
  // the note follows its heading directly.
  expect(await start()).toMatchObject({
    success: true,
    data: { success: true, result: expect.stringContaining('UI设计师 的结论\n\n（没有完成：请求失败') },
  })
  // Only the second role hears of the failure. For it, no earlier role has succeeded, so the
  // failed ones are `roles.slice(0, 1)`. For the third, the engineer at index 1 has taken over,
  // and `roles.slice(2, 2)` is empty.
  expect(orders.map((order) => order.includes('UI设计师 因为出错中断了'))).toEqual([false, true, false])
  expect(ends(parts())).toEqual([
    'ui-designer failed',
    'frontend-engineer completed',
    'test-engineer completed',
  ])
  const all = threeRoles.map((id, at) => `dead-${id}-${at}`)
  for (const id of all) failing.add(id)
  expect(await start({ taskId: 'dead' })).toEqual({ success: false, error: '请求失败，请重试' })
  expect(ends(parts('dead'))).toEqual(threeRoles.map((id) => `${id} failed`))
  expect(endEvents(events('dead')).slice(-3)).toEqual([
    'error 请求失败，请重试',
    'status error',
    'complete 请求失败，请重试',
  ])
  expect(kept.get('dead')?.roleIds).toEqual(threeRoles) // none of them has done its part
})

test('the role that has asked gets the reply, also when the one before it has failed', async () => {
  const { start, kept } = team({
    async execute({ taskId }) {
      if (taskId.endsWith('-0')) throw new Error('API error 401: invalid api key')
      return {}
    },
    finalize: async () => ({ finalResult: '什么颜色？', ending: { kind: 'waiting', need: '什么颜色？' } }),
  })
  await start()
  // The designer's work is still open too, but the reply must reach the role that asked, and the
  // first of the kept roles gets it.
  expect(kept.get('team')?.roleIds).toEqual(['frontend-engineer', 'test-engineer'])
})

test('a pause delays the next role until the user resumes', async () => {
  const begun: string[] = []
  const { start, call, events } = team({
    async execute(state) {
      begun.push(state.taskId)
      // Asks for the pause while the first role is still running; that role ends normally, and the
      // team halts before the second.
      if (begun.length === 1) await call('teamPause', 'team')
      return done(state)
    },
  })
  const running = start()
  await until(() => expect(endEvents(events('team'))).toContain('status paused'))
  expect(begun).toEqual(['team-ui-designer-0'])
  expect(await call('teamResume', 'team')).toEqual({ success: true })
  expect(await running).toMatchObject({ success: true })
  expect(begun).toHaveLength(3)
  // The team has ended, so there is nothing left to pause.
  expect(await call('teamPause', 'team')).toMatchObject({ success: false })
})

// Of five ids two remain: `broken` has no instructions, `nobody` doesn't exist, and the second
// `architect` is a duplicate. The `null` entry must not break the others. `as never` lets such
// malformed roles past the type check.
test.each<[string, Partial<TeamTaskRequest>, string[]]>([
  [
    'custom roles run like built-in ones, and invalid roles are ignored',
    {
      roleIds: ['我的 角色', 'architect', 'broken', 'nobody', 'architect'],
      customRoles: [
        { id: '我的 角色', name: '诗人', systemPrompt: '你写诗。' },
        { id: 'architect', name: '另一个', systemPrompt: '你不是架构师。' },
        { id: 'broken', name: '没有指令' },
        null,
      ] as never,
    },
    ['我的 角色', 'architect'],
  ],
])('%s', async (_what, request, expected) => {
  const { start, parts } = team()
  expect(await start(request)).toMatchObject({ success: true })
  expect(ends(parts())).toEqual(expected.map((id) => `${id} completed`))
  // A custom role can't replace a built-in one by taking its id.
  expect(parts().map(({ name }) => name)).not.toContain('另一个')
})

test('fails without a valid role', async () => {
  const { start, parts } = team()
  expect(await start({ roleIds: ['nobody'] })).toEqual({ success: false, error: '未选择有效的团队角色' })
  expect(parts()).toEqual([])
})

// The model may name roles by id or by name, and they work in the order of the team, not of the
// reply. An unreadable reply or an unknown role selects the whole team, an empty list none.
// Without `onlyNeeded` the whole team works, whatever the model would say.
test.each([
  ['谢谢', true, '{"roles": []}', []],
  ['修改 logo 的颜色', true, '{"roles": ["frontend-engineer"]}', ['frontend-engineer']],
  ['修改 logo 的颜色', true, '{"roles": ["测试工程师", "UI设计师"]}', ['ui-designer', 'test-engineer']],
  ['修改 logo 的颜色', true, '我不知道', threeRoles],
  ['修改 logo 的颜色', true, '{"roles": ["painter"]}', threeRoles],
  ['这个项目怎么启动？', undefined, '{"roles": []}', threeRoles],
])('message %s, onlyNeeded %s, model reply %s: the roles %j work', async (said, onlyNeeded, answer, ids) => {
  const orders: string[] = []
  const { start, parts, events, services } = team({
    execute(state) {
      orders.push(state.rolePrompt)
      return Promise.resolve(done(state))
    },
  })
  services.createProvider = () => scriptedProvider(answer)
  const isByTeam = ids.length > 0
  expect(await start({ goal: said, onlyNeeded })).toMatchObject({ success: true, data: { isByTeam } })
  expect(ends(parts())).toEqual(ids.map((id) => `${id} completed`))
  // A role that works alone isn't told about a team.
  expect(orders.at(-1)?.includes('一个团队') ?? false).toBe(ids.length > 1)
  const idle = JSON.stringify(events('team')).includes('这次没有事要做')
  // The note about idle roles appears only if some of the roles work and others don't.
  expect(idle).toBe(isByTeam && ids.length < threeRoles.length)
})

import { mkdir, mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AgentEvent, RolePart } from '../../../shared/agent/events'
import type { TeamTaskRequest } from '../../../shared/agent/taskRequest'
import type { PendingToolApproval } from '../../../shared/agent/work'
import { SlotRefusedError } from '../../cloud/client/taskSlots'
import { startTestProgram } from '../entry/testPage'
import type { AgentNodes } from '../task/nodes'
import { awaitToolApproval } from '../task/questions/approvals'
import { reportErrorToUser } from '../task/questions/questions'
import type { AgentState } from '../task/state/AgentState'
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

function team(changed: Partial<AgentNodes> = {}) {
  const page = startTestProgram(workspace, changed)
  const start = (request: Partial<TeamTaskRequest> = {}) => {
    const context = { workspacePath: workspace, conversationId: request.taskId ?? 'team' }
    const usual = { taskId: 'team', goal, provider: 'openai', model: 'm', roleIds: threeRoles, context }
    return page.call('teamExecute', { ...usual, ...request })
  }
  const parts = (taskId = 'team') =>
    page.events(taskId).flatMap(({ type, data }) => (type === 'stream' && data.metadata.role) || [])
  return { ...page, start, parts }
}

const done = (state: AgentState) => {
  for (const step of state.plan) step.status = 'done'
  return { iterationCount: 1 }
}

const textsOfGroup = (events: AgentEvent[], group: string) =>
  events.flatMap((event) =>
    event.type === 'stream' && event.data.metadata.streamGroupId?.startsWith(group) ? event.data.content : '',
  )

const ends = (parts: RolePart[]) => parts.flatMap(({ id, end }) => (end ? `${id} ${end}` : []))

test('a role gets the answers of the previous roles, without the notes that the program adds for the user', async () => {
  const orders: string[] = []
  const { start } = team({
    async execute(state) {
      orders.push(String(state.messages.at(-1)?.content))
      return { ...done(state), messages: [{ role: 'assistant', content: '用蓝色。' }] }
    },
    finalize: async () => ({ finalResult: '用蓝色。\n\n🧹 提示：还留有临时文件', ending: { kind: 'done' } }),
  })
  await start({ taskId: 'words' })
  expect(orders[1]).toContain('的结论\n\n用蓝色。')
  expect(orders[1]).not.toContain('🧹')
})

test('each role gets the previous conclusions, and its messages are streamed in a separate group', async () => {
  const goals: string[] = []
  let before: unknown
  const { start, events, parts, services } = team({
    async execute(state, { stream }) {
      goals.push(String(state.messages.at(-1)?.content))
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
  expect(goals[0]).not.toContain('前面的角色说')
  expect(goals[2]).toMatch(/你是「测试工程师」🧪[^]*直接补上[^]*UI设计师 的结论[^]*前端工程师 的结论/)
  expect(textsOfGroup(events('team'), 'team-frontend-engineer-1/').join('')).toBe(
    'words of team-frontend-engineer-1',
  )
  expect(ends(parts())).toEqual(threeRoles.map((id) => `${id} completed`))
  const closing = endEvents(events('team')).filter((line) =>
    /^complete|status (?:completed|error)/.test(line),
  )
  expect(closing).toEqual(['status completed', expect.stringContaining('complete ## 🎨 UI设计师 的结论')])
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
  expect(answers).toEqual([true, { action: 'modify', choiceText: '换个端口' }])
})

test('a team without a free slot does not start, and all its roles share one slot', async () => {
  const { start, services, parts } = team({ execute: async (state) => done(state) })
  const { acquire } = services.slots
  services.slots.acquire = () => Promise.reject(new SlotRefusedError('满了'))
  expect(await start()).toEqual({ success: false, error: '满了', slotRefused: true })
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
  expect(parts()).toHaveLength(1)
  expect(endEvents(events('team')).slice(-2)).toEqual(['status cancelled', 'complete 任务已被取消'])
  expect(await call('listRunning')).toEqual({ success: true, taskIds: [] })
})

test('goes on after a role has failed, and fails when all roles have', async () => {
  const failing = new Set(['team-ui-designer-0'])
  const { start, parts, events, kept } = team({
    async execute(state) {
      if (failing.has(state.taskId)) throw new Error('API error 401: invalid api key')
      return done(state)
    },
  })
  expect(await start()).toMatchObject({
    success: true,
    data: { success: true, result: expect.stringContaining('UI设计师 的结论\n\n请求失败，请重试\n') },
  })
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
  expect(kept.size).toBe(0)
})

test('a pause delays the next role until the user resumes', async () => {
  const begun: string[] = []
  const { start, call, events } = team({
    async execute(state) {
      begun.push(state.taskId)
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
  expect(await call('teamPause', 'team')).toMatchObject({ success: false })
})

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
  expect(parts().map(({ name }) => name)).not.toContain('另一个')
})

test('fails without a valid role', async () => {
  const { start, parts } = team()
  expect(await start({ roleIds: ['nobody'] })).toEqual({ success: false, error: '未选择有效的团队角色' })
  expect(parts()).toEqual([])
})

test.each([
  ['谢谢', true, '{"needsTeam": false}', 'a single agent'],
  ['修改 logo 的颜色', true, '{"needsTeam": true}', 'the team'],
  ['修改 logo 的颜色', true, '我不知道', 'the team'],
  ['这个项目怎么启动？', undefined, '{"needsTeam": false}', 'the team'],
])('message %s, mayBeAlone %s, model reply %s: handled by %s', async (said, mayBeAlone, answer, by) => {
  const { start, parts, services } = team()
  services.createProvider = () => scriptedProvider(answer)
  const isByTeam = by === 'the team'
  expect(await start({ goal: said, mayBeAlone })).toMatchObject({ success: true, data: { isByTeam } })
  expect(parts().length > 0).toBe(isByTeam)
})

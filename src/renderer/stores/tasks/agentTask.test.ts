/*
 * Checks how a task follows from its events, first with the pure functions and then with the store
 * that loads, follows and saves tasks. The first part folds short event lists over `bare` with
 * `withEvent` and compares the resulting task. The second part imports the store afresh in each
 * test and gives it a fake `hostApi`, whose answers come from the variables `record`, `told`,
 * `running`, `problem` and `isElsewhere`. A test sets these before it loads a task, and changes
 * them to imitate what happens in the main process or in another window.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { AgentEvent, AgentEventData, AgentStepMetadata } from '../../../shared/agent/events'
import type { TurnEnding } from '../../../shared/agent/ending'
import { createTestPage } from '../../services/testPage'
import { addToolApproval, withEvent, type AgentTask } from './agentTask'
import { endMessage, unshownResult } from './outcome'

const bare: AgentTask = {
  id: 'task-1',
  title: '',
  goal: '写一个文件',
  status: 'idle',
  steps: [],
  createdAt: 1,
  updatedAt: 1,
  toolCallsCount: 0,
  shape: 0,
}

const event = <Type extends keyof AgentEventData>(type: Type, data: AgentEventData[Type]) =>
  ({ type, data, taskId: 'task-1' }) as AgentEvent
const status = (name: string) => event('status_change', { status: name, message: '' })
const complete = (result: string) => event('complete', { result, files: [], toolExecutions: [] })

let record: object | null

/**
 * Gives each piece its own id. Streamed text is joined by its group, but operation lines are added
 * like steps, so two lines with the same id would replace each other.
 */
let pieces = 0
const piece = (group: string, content: string, metadata: AgentStepMetadata = {}) =>
  event('stream', {
    id: `piece-${pieces++}`,
    type: 'stream',
    content,
    timestamp: 1,
    metadata: { streamGroupId: group, isStreaming: true, isDelta: true, ...metadata },
  })
/**
 * Closes a group without changing its text: an empty piece that is no delta keeps the content of
 * the open step.
 */
const end = (group: string) => piece(group, '', { isStreaming: false, isDelta: undefined })
const line = (content: string) => piece('operation', content, { isOperation: true, isStreaming: false })
/**
 * The call and its result share the id, as in real events, so that only the type tells them apart.
 */
const call = (type: 'tool_call' | 'tool_result') =>
  event('step', { id: 'call-1', type, content: '', timestamp: 1, metadata: { toolName: 'file-delete' } })

/**
 * Applies the events in order, each to the task that the previous one returned.
 */
const after = (events: AgentEvent[], task = bare) => events.reduce(withEvent, task)
const texts = ({ steps }: AgentTask) => steps.map(({ content }) => content)

it('streamed text extends its step, and only new steps change the shape', () => {
  const begun = after([piece('a', '一'), line('写入'), piece('b', '甲')])
  // Both groups are still streaming, so their text goes to their own steps, although other steps
  // have followed. No step is added, and `shape` stays at 3.
  const grown = after([piece('a', '二'), piece('b', '乙'), piece('a', '三')], begun)
  expect(texts(grown)).toEqual(['一二三', '写入', '甲乙'])
  expect(grown.shape).toBe(begun.shape)
  // After its end, group `a` accepts more deltas only while its step is the last one. Here two
  // others follow it, so "又" starts a new step.
  expect(texts(after([end('a'), piece('a', '又'), line('读取')], grown))).toEqual([
    '一二三',
    '写入',
    '甲乙',
    '又',
    '读取',
  ])
})

it('a tool call that arrives again is counted once', () => {
  // The second call finds the step with its id and type, and replaces it in its old place before
  // the result. Only an added step raises the count.
  const repeated = after([call('tool_call'), call('tool_result'), call('tool_call')])
  expect(repeated).toMatchObject({
    toolCallsCount: 1,
    steps: [{ type: 'tool_call' }, { type: 'tool_result' }],
  })
})

it('a complete text replaces its streamed pieces', () => {
  // Text that isn't a delta counts as whole. It finds the step of its group even if this is closed
  // and no longer the last, and replaces the content, so the stray "true" disappears.
  const whole = piece('a', '做好了。', { isStreaming: false, isDelta: undefined })
  expect(texts(after([piece('a', '做好了。\ntrue'), end('a'), line('写入'), whole]))).toEqual([
    '做好了。',
    '写入',
  ])
})

// None of these `complete` events has an `ending`, as in earlier versions, so the status follows
// from the events before. After a failure or a stop, later events can't change it. A "completed"
// before the end only becomes "outputting", which is why "verifying" can still follow.
it.each([
  ['a task that completes without a status', [complete('好了')], 'completed'],
  ['a failure', [event('error', { error: '请求失败' }), status('error'), complete('请求失败')], 'error'],
  ['a stop', [status('cancelled'), complete('已取消'), status('thinking')], 'cancelled'],
  [
    'work that was checked once more',
    [status('completed'), status('verifying'), status('completed'), complete('好了')],
    'completed',
  ],
])('sets the final status of %s', (_, events, expected) => {
  expect(after(events).status).toBe(expected)
})

it('a status event alone doesn’t end a task', () => {
  expect(after([status('completed')]).status).toBe('outputting')
  expect(after([status('error')]).status).toBe('outputting')
  // The error is remembered in `hasFailed` until `complete` arrives, which then gives "error"
  // instead of "completed".
  expect(after([status('error'), complete('请重试')]).status).toBe('error')
})

it.each<[TurnEnding, string, ReturnType<typeof endMessage>]>([
  [{ kind: 'done' }, 'completed', undefined],
  [{ kind: 'answered' }, 'answered', undefined],
  [
    { kind: 'waiting', need: '要哪种颜色' },
    'waiting',
    { status: 'waiting', title: '等你回答', reason: '要哪种颜色' },
  ],
  [
    { kind: 'unfinished', reasons: ['readme.md 没有改成', '测试没有通过'] },
    'error',
    { status: 'error', title: '没有完成', reason: 'readme.md 没有改成\n测试没有通过' },
  ],
])('shows the outcome of a turn with the ending %o', (ending, expected, told) => {
  const { data } = complete('好了')
  // The error status comes first to show that an `ending` outweighs it: without one, `hasFailed`
  // would make each of these tasks an "error".
  const task = after([status('error'), event('complete', { ...data, ending } as AgentEventData['complete'])])
  expect(task.status).toBe(expected)
  expect(endMessage(task)).toEqual(told)
  // Only a stop by the user outweighs the `ending`.
  expect(after([status('cancelled'), event('complete', { ...data, ending } as never)]).status).toBe(
    'cancelled',
  )
})

it('shows a question only once if the agent has said nothing else', () => {
  const need = '要哪种颜色'
  const ending = { kind: 'waiting', need } as const
  // The result is the question itself, which the end message already shows as its reason.
  const task = after([event('complete', { ...complete(need).data, ending } as AgentEventData['complete'])])
  expect(task.result).toBe(need)
  expect(unshownResult(task)).toBeUndefined()
})

it('a stopped task has no streaming text', () => {
  // No piece closes group `a` here. The end of the task does it, or the text would look as if it
  // were still being written.
  const { steps } = after([piece('a', '一'), status('cancelled')])
  expect(steps).toMatchObject([{ content: '一', metadata: { isStreaming: false } }])
})

it('removes questions and approvals when they are closed or the task ends', () => {
  const approval = { approvalId: 'a', toolCallId: 'call-1', taskId: 'task-1' } as never
  const prompt = event('user_prompt', { promptId: 'p', type: 'workspace', question: '？', options: [] })
  // The same prompt arrives twice. An earlier one with its id is removed before it is added, so
  // one remains.
  const waiting = addToolApproval(after([call('tool_call'), prompt, prompt]), approval)
  expect([waiting.prompts?.length, waiting.approvals?.length]).toEqual([1, 1])
  const closed = (id: string) => after([event('question_closed', { id })], waiting)
  expect(closed('a')).toMatchObject({ approvals: [], prompts: [{ promptId: 'p' }] })
  expect(closed('p')).toMatchObject({ approvals: [{ approvalId: 'a' }], prompts: [] })
  // The approval has no `isConnection`, so it goes too. Approvals for connections would outlast
  // the task.
  expect(after([status('cancelled')], waiting)).toMatchObject({ approvals: [], prompts: [] })
})

it('tracks files that are being written, and removes unfinished ones when the task ends', () => {
  // A file has no path until it is finished, so unfinished files can only be matched by name.
  const told = (name: string, path?: string) =>
    event('file_progress', { files: [{ name, path, type: 'ts', status: path ? 'done' : 'generating' }] })
  const written = ['a/index.ts', 'b/index.ts'].flatMap((path) => [told('index.ts'), told('index.ts', path)])
  // A finished file replaces the unfinished entry with its name and the finished one with its
  // path. After both files are written, the list is a, b. Writing a/index.ts again removes its old
  // entry and adds it at the end, which gives b, a, and then lost.ts.
  const task = after([...written, told('index.ts'), told('index.ts', 'a/index.ts'), told('lost.ts')])
  expect(task.generatingFiles?.map(({ name, path }) => path ?? name)).toEqual([
    'b/index.ts',
    'a/index.ts',
    'lost.ts',
  ])
  expect(after([status('cancelled')], task).generatingFiles).toHaveLength(2)
})

let running: string[]
/** While set, reading a record fails with this message. */
let problem: string
let told: AgentEvent[]
/** Whether another window that is still open has started the task. */
let isElsewhere: boolean
/**
 * Stands for saving a task, so that a test can tell whether this window has stored anything.
 */
const update = vi.fn(async () => ({}))
// Resets the modules so that each dynamic import below creates an empty store. Hooks at this level
// run before the earlier tests as well, which don't notice it because they use the functions
// imported at the top.
beforeEach(() => {
  vi.resetModules()
  createTestPage()
  update.mockClear()
  isElsewhere = false
  // Imitates the Web Locks API: the callback gets null if another window holds the lock, unless
  // the request steals it.
  const request = async (_: string, { steal }: { steal?: true }, hold: (lock: object | null) => unknown) =>
    hold(isElsewhere && !steal ? null : {})
  vi.stubGlobal('navigator', { locks: { request } })
  running = []
  problem = ''
  // The stored events of a task that has begun but not ended. Tests replace or extend them.
  told = [status('executing'), piece('a', '一'), piece('a', '二')]
  // Stored records have their dates as ISO text, while tasks in the store use milliseconds.
  record = { ...bare, createdAt: '2026-01-01T00:00:00Z' }
  vi.stubGlobal('hostApi', {
    database: {
      async findById() {
        if (problem) throw new Error(problem)
        return record
      },
      update,
    },
    agent: {
      listRunning: async () => ({ taskIds: running }),
      trajectory: { load: async () => ({ events: told }) },
    },
  })
})

it('a stored task that neither ended nor runs counts as interrupted', async () => {
  const { taskById, useTaskStore } = await import('./useTaskStore')
  // Neither `running` nor a lock elsewhere accounts for the task, and its events have no end, so
  // nothing can finish it any more.
  await useTaskStore.getState().loadTasks(['task-1'])
  expect(taskById('task-1')).toMatchObject({
    status: 'error',
    createdAt: Date.UTC(2026, 0),
    steps: [{ content: '一二' }],
  })
})

it('the duration of a task is unknown if a tool call was interrupted', async () => {
  const { restoreFromEvents } = await import('./restoreFromEvents')
  // The call and its result both have the timestamp 1, hence 0. Without the result, nothing tells
  // when the work stopped.
  expect(restoreFromEvents(bare, [call('tool_call'), call('tool_result')]).durationMs).toBe(0)
  expect(restoreFromEvents(bare, [call('tool_call')]).durationMs).toBeUndefined()
})

it('counts the tokens of a task that has ended while no page was open', async () => {
  const tokenUsage = { prompt: 10, completion: 5, total: 15 }
  told = [event('context', { contextTokens: 15, tokenUsage }), status('cancelled')]
  const { useTaskStore } = await import('./useTaskStore')
  // Imported after the same module reset as the task store, so both share one instance of the
  // usage store.
  const { useUsageStore } = await import('../useUsageStore')
  await useTaskStore.getState().loadTasks(['task-1'])
  expect(useUsageStore.getState()).toMatchObject({ totalTokens: 15, totalRequests: 1 })
})

it('restores a task that was never stored from its message', async () => {
  record = null
  told = []
  const { taskById, useTaskStore } = await import('./useTaskStore')
  const { unansweredTask } = await import('./readTask')
  const agentPhaseData = { taskId: 'task-1', status: 'idle', goal: '写一个文件', steps: [] as [] }
  const answer = { id: 'a-1', role: 'assistant' as const, content: '', timestamp: 5, agentPhaseData }
  await useTaskStore.getState().loadTasks(['task-1'], [unansweredTask(answer, 'conv-1')!])
  expect(taskById('task-1')).toMatchObject({ status: 'error', goal: '写一个文件', conversationId: 'conv-1' })
  // A message that has text was answered, so there is no task to restore from it.
  expect(unansweredTask({ ...answer, content: '写好了' }, 'conv-1')).toBeUndefined()
})

it('doesn’t repeat the text of a running task after a page reload', async () => {
  running = ['task-1']
  const { taskById, useTaskStore } = await import('./useTaskStore')
  const { loadTasks, applyEvents } = useTaskStore.getState()
  const loading = loadTasks(['task-1'])
  const next = piece('a', '三')
  // Two of these pieces are also in the stored events that are being loaded. They must not be
  // applied twice.
  applyEvents([...told, next]) // these were queued while the page was being loaded
  await loading
  // "二" arrives once more after loading and is ignored, while the new "四" is appended.
  applyEvents([told[2]!, piece('a', '四')])
  expect(taskById('task-1')).toMatchObject({ status: 'executing', steps: [{ content: '一二三四' }] })
})

it('keeps the steps of an ended task only while its conversation is visible', async () => {
  const { keepInView, taskById, useTaskStore } = await import('./useTaskStore')
  const leave = keepInView('conv-1')
  record = { ...record, conversationId: 'conv-1' }
  await useTaskStore.getState().loadTasks(['task-1'])
  // Opens and leaves another conversation, which must not affect the tasks of the first.
  keepInView('conv-2')()
  // Leaves time for a removal that happens later. Without the wait, the next check could pass too
  // early.
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(taskById('task-1')).toMatchObject({ steps: [{ content: '一二' }] })
  leave()
  await vi.waitFor(() => expect(taskById('task-1')).toBeUndefined())
})

it('ends another window’s task when its answer is in the conversation', async () => {
  running = ['task-1']
  const { taskById, updateEndedTasks, useTaskStore } = await import('./useTaskStore')
  await useTaskStore.getState().loadTasks(['task-1'])
  const answer = (status: string) => ({
    ...{ id: 'a-1', role: 'assistant' as const, content: '写好了', timestamp: 5 },
    agentPhaseData: { taskId: 'task-1', status, goal: '', steps: [] as [] },
  })
  // The message doesn't show an end yet, so the task stays as it is.
  await updateEndedTasks([answer('idle')])
  expect(taskById('task-1')?.status).toBe('executing')
  running = []
  // The end reaches this window only through the stored events, as no event is applied here. The
  // result must therefore come from reading them again.
  told.push(complete('写好了'))
  await updateEndedTasks([answer('completed')])
  expect(taskById('task-1')).toMatchObject({ status: 'completed', result: '写好了' })
})

it('follows another window’s task, and stores it only after it has moved here', async () => {
  isElsewhere = true // the program doesn't list the task as running yet
  const { taskById, useTaskStore } = await import('./useTaskStore')
  const { loadTasks, applyEvents, reloadMovedTask } = useTaskStore.getState()
  await loadTasks(['task-1'])
  applyEvents([piece('a', '三')])
  // The lock held elsewhere shows that the task is alive. Otherwise it would count as interrupted,
  // as in the test above with the same events.
  expect(taskById('task-1')).toMatchObject({ status: 'executing', steps: [{ content: '一二三' }] })
  running = ['task-1']
  // `isElsewhere` is still true, so only a request that steals the lock gets it.
  await reloadMovedTask('task-1')
  // Neither following the task nor taking it over stores it. The first save comes with an event
  // that this window handles afterwards.
  expect(update).not.toHaveBeenCalled()
  applyEvents([complete('写好了')])
  await vi.waitFor(() => expect(update).toHaveBeenCalled())
})

it('reports tasks that can’t be read, and loads them later', async () => {
  const { taskById, useTaskStore } = await import('./useTaskStore')
  const { loadTasks, retryLoadTasks } = useTaskStore.getState()
  problem = '磁盘没有响应'
  await loadTasks(['task-1'])
  // Gets no ids, so the store itself has to remember which tasks couldn't be read. A retry that
  // fails keeps them for the next one.
  await retryLoadTasks()
  expect(useTaskStore.getState()).toMatchObject({ tasks: [], tasksLoadError: problem })
  problem = ''
  await retryLoadTasks()
  expect(taskById('task-1')).toMatchObject({ goal: '写一个文件' })
  expect(useTaskStore.getState().tasksLoadError).toBeNull()
})

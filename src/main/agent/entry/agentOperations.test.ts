/*
 * Drives the agent's operations as the page does, by starting tasks and calling operations by
 * name, and checks answers, events and what is left on disk. Most tests replace execute, and some
 * analyze, with a short script that asks, waits or finishes, so that a task can be held at an
 * exact point. The tests wait for a visible sign of that point before they stop or answer it. All
 * of them share one temporary home and project folder, so files of one test remain for the next.
 */
import { execFileSync } from 'node:child_process'
import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { AI_DECIDES } from '../../../shared/agent/decisionAnswer'
import type { AgentEvent, AgentStep, DecisionPrompt } from '../../../shared/agent/events'
import type { TrajectorySummary } from '../../../shared/agent/records'
import type { PendingToolApproval } from '../../../shared/agent/work'
import { currentTask } from '../../base/program/taskContext'
import { SlotRefusedError } from '../../cloud/client/taskSlots'
import { changeFile } from '../../workspace/history/changeFile'
import { getBackupService, initFileBackupService } from '../../workspace/history/FileBackupService'
import { nodeAnalyze } from '../analyze/nodeAnalyze'
import { awaitToolApproval } from '../task/questions/approvals'
import { runningTask } from '../task/runningTasks'
import { reportErrorToUser } from '../task/questions/questions'
import { endEvents, scriptedProvider, untilTaskStops } from '../testAgent'
import type { AgentState } from '../task/state/AgentState'
import { stopAllTasks } from './agentOperations'
import { startTestProgram } from './testPage'

/** Waits longer than the default, for slow machines. */
const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000 })

let home = ''
let workspace = ''
beforeAll(async () => {
  home = await mkdtemp(join(tmpdir(), 'engine-'))
  workspace = join(home, 'project')
  await mkdir(workspace)
  // Sends the program's own data into the temporary home, where the test of stored events looks
  // for it and the final clean-up removes it.
  vi.stubEnv('QUORVEL_USER_DATA', join(home, 'data'))
})
afterAll(() => rm(home, { recursive: true, force: true }))

test('answers reach the right one of four parallel tasks with open questions', async () => {
  const answers: string[] = []
  const { start, call, questions } = startTestProgram(workspace, {
    async execute(state, { decisionMgr }) {
      const answer = await reportErrorToUser(decisionMgr, 'boom', 'requirement')
      answers.push(`${state.taskId}: ${answer.action === 'modify' ? answer.choiceText : answer.action}`)
      // Marks the plan as done so that the task counts as successful; a later test shows that
      // unfinished steps make it fail.
      for (const step of state.plan) step.status = 'done'
      return { iterationCount: 1 }
    },
  })
  const ids = ['a', 'b', 'c', 'd']
  const tasks = ids.map((taskId) => start({ taskId }))
  // All four questions must be open at once, or the test would not show that answers are kept
  // apart.
  await until(() => expect(questions()).toHaveLength(4))
  expect(await call('listRunning')).toEqual({ success: true, taskIds: ids })

  const promptOf = (taskId: string) => questions().find((one) => one.taskId === taskId) as DecisionPrompt
  // The prompt belongs to b but is answered in the name of a, so neither task may receive the
  // reply.
  const wrongTask = await call('respondToPrompt', 'a', 'x', undefined, promptOf('b').promptId)
  expect(wrongTask).toEqual({ success: false, error: '未找到待响应的用户提示或待决决策' })
  // Answering in reverse order would expose a lookup that simply takes the oldest open question.
  for (const id of ids.toReversed())
    expect(await call('respondToPrompt', id, `for ${id}`, undefined, promptOf(id).promptId)).toEqual({
      success: true,
    })
  expect((await Promise.all(tasks)).every(({ data }) => data.success)).toBe(true)
  expect(answers.toSorted()).toEqual(ids.map((id) => `${id}: for ${id}`))
  // Once the task has ended, even a reply without a prompt id finds nothing to answer.
  expect(await call('respondToPrompt', 'a', 'late', 0)).toMatchObject({ success: false })
})

test('an approval applies only to the named call, and a stop rejects the waiting one', async () => {
  const allowed: boolean[] = []
  const ask = (toolCallId: string) =>
    awaitToolApproval({
      taskId: 'task-1',
      toolCallId,
      toolName: 'file-delete',
      args: { path: 'a' },
      reason: '会删除文件',
      subject: 'a',
      isDestructive: true,
    })
  const { start, call, of, events } = startTestProgram(workspace, {
    async execute() {
      // The arguments are evaluated one after the other, so the second approval is requested only
      // after the first is granted. Both results are pushed together at the end.
      allowed.push(await ask('first'), await ask('second'))
      return {}
    },
  })
  const task = start({})
  // Collects the approvals announced so far, closed ones included, which is why it grows to two,
  // while listApprovals returns those still open.
  const waiting = () => of<PendingToolApproval>('agent.onPendingToolApproval')
  await until(() => expect(waiting()).toHaveLength(1))
  expect(waiting()[0]).toMatchObject({ taskId: 'task-1', toolCallId: 'first', args: '{"path":"a"}' })
  expect(await call('listApprovals')).toEqual(waiting())
  const firstId = waiting()[0]?.approvalId
  expect(await call('approveTool', 'task-1', 'file-delete', firstId)).toEqual({ success: true })
  await until(() => expect(waiting()).toHaveLength(2))
  const none = { success: false, error: '未找到待审批的工具调用' }
  // The second request has the same task and tool name, but a used approval id must not carry over
  // to it.
  expect(await call('approveTool', 'task-1', 'file-delete', firstId)).toEqual(none)
  // Without an id the tool name still has to match, and no shell-exec call is waiting.
  expect(await call('approveTool', 'task-1', 'shell-exec')).toEqual(none)
  expect(await call('cancel', 'task-1')).toEqual({ success: true })
  // The outer success says that the request was handled, the inner one that the task did not reach
  // its goal.
  expect(await task).toMatchObject({ success: true, data: { success: false, result: '任务已被取消' } })
  expect(allowed).toEqual([true, false])
  expect(await call('listApprovals')).toEqual([])
  const closed = events('task-1').flatMap(({ type, data }) => (type === 'question_closed' ? data.id : []))
  expect(closed).toEqual([firstId]) // the second question closes with its task
  expect(await call('cancel', 'task-1')).toEqual({ success: false, error: '任务未找到' })
})

test('the tokens of a stopped task are counted once, also those of its last request', async () => {
  const usage = { prompt: 1000, completion: 100, total: 1100 }
  const { start, call, of } = startTestProgram(workspace, {
    async execute(_, { stream }) {
      stream.accumulateTokenUsage(usage)
      // Holds the task until the stop and swallows the rejection, so that the script can still
      // report usage afterwards, like a request that was under way.
      await untilTaskStops().catch(() => {})
      stream.accumulateTokenUsage(usage)
      return {}
    },
  })
  const task = start({ userId: 'lin' })
  // The stop must come after the first usage was counted, or the sum would not cover both reports.
  await until(() => expect(runningTask('task-1')?.stream.getAccumulatedTokenUsage()).toBeDefined())
  await call('cancel', 'task-1')
  await task
  // A single record is expected, with 2 × 1100 = 2200 tokens. Two records of 1100 would fail,
  // because the arrays must have the same length.
  expect(of('billing.onRecorded')).toMatchObject([
    { userId: 'lin', conversationId: 'conv-1', totalTokens: 2200 },
  ])
})

test('a task interrupted by a crash resumes with its goal, plan, requirements and folder', async () => {
  const steps = { action: 'write it', verification: 'it exists' }
  const requirements = ['one', 'two'].map((title) => ({
    title,
    description: title,
    priority: 'high' as const,
    dependencies: [],
    status: title === 'one' ? ('done' as const) : ('pending' as const),
    steps: [steps],
  }))
  const plan = ['one', 'two'].map((description) => ({ description, status: 'pending' as const }))
  // Stands in for the interrupted run: analysis hands over two requirements with the first one
  // done, and execute saves one more message and then hangs until the stop.
  const crashed = startTestProgram(workspace, {
    analyze: async () => ({ requirements, plan, currentRequirementIndex: 1 }),
    async execute(state) {
      runningTask()?.turn?.save([...state.messages, { role: 'assistant', content: 'round 2' }])
      return untilTaskStops()
    },
  })
  const first = crashed.start({ mode: 'plan', goal: '做一个网站' })
  // Stopping before the checkpoint exists would leave nothing to resume from.
  await until(() => expect(crashed.kept.get('task-1')).toBeDefined())
  await crashed.call('cancel', 'task-1')
  await first
  const checkpoint = crashed.kept.get('task-1')
  expect(checkpoint).toMatchObject({ goal: '做一个网站', conversationId: 'conv-1', plan, requirements })

  const states: AgentState[] = []
  const restarted = startTestProgram(workspace, {
    async execute(state) {
      states.push(state)
      const done = state.requirements.map((one) => ({ ...one, status: 'done' as const }))
      return { requirements: done, currentRequirementIndex: 2 }
    },
  })
  // The conversation is in the turns of the first program, not in the checkpoint, so the second
  // program has to be given them.
  restarted.services.turns = crashed.services.turns
  const earlierMessages = [{ id: 'a1', taskId: 'task-1', role: 'assistant' as const, content: '' }]
  // The context names home as the folder, and the call below has another goal and mode. The
  // expected state shows that the goal and folder of the checkpoint win.
  const context = { conversationId: 'conv-1', workspacePath: home, earlierMessages, checkpoint }
  const result = await restarted.start({ taskId: 'task-2', goal: '恢复未完成任务', mode: 'chat', context })
  expect(result.data.success).toBe(true)
  expect(states).toHaveLength(1)
  expect(states[0]).toMatchObject({
    taskId: 'task-2',
    goal: '做一个网站',
    workspacePath: workspace,
    plan,
    requirements,
    currentRequirementIndex: 1,
  })
  // Compares just the role and first line of each message: the saved conversation comes back in
  // order, followed by one new message that announces the continuation.
  expect(states[0]?.messages.map(({ role, content }) => `${role} ${String(content).split('\n')[0]}`)).toEqual(
    [
      expect.stringMatching(/^system 你是 Quorvel/),
      'user 做一个网站',
      'assistant round 2',
      'user 【任务曾经中断，现在继续】做一个网站',
    ],
  )
  // After success no checkpoint may remain, or the finished work would be offered again.
  expect(restarted.kept.size).toBe(0)
})

test('a plan that waits for approval outlasts a stop, with what the user has said about it', async () => {
  let begun: AgentState | undefined
  const { start, call, kept, questions, services } = startTestProgram(workspace, {
    analyze: nodeAnalyze,
    // The comma expression keeps the state for the checks below and then returns the index past
    // both requirements, which finishes the run.
    execute: async (state) => ((begun = state), { currentRequirementIndex: 2 }),
  })
  const plan = '{"requirements": [{"title": "首页"}, {"title": "登录"}]}'
  // The first scripted answer is the plan, the second replies to the user's question and reorders
  // the plan: [2, 1] puts 登录 before 首页.
  const provider = scriptedProvider(plan, '{"answer": "能", "plan": [2, 1]}')
  services.createProvider = () => provider
  const running = start({ taskId: 'planned', mode: 'plan' })
  await until(() => expect(questions()).toHaveLength(1))
  // This reply is itself a question, so the plan is not started but presented a second time.
  await call('respondToPrompt', 'planned', '能先做登录吗？')
  await until(() => expect(questions()).toHaveLength(2))
  await call('cancel', 'planned')
  await running

  const earlierMessages = [{ id: 'a', role: 'assistant' as const, content: '', taskId: 'planned' }]
  const context = { workspacePath: workspace, conversationId: 'conv-1', earlierMessages }
  const resumed = start({
    ...{ taskId: 'resumed', mode: 'plan', goal: '继续' },
    context: { ...context, checkpoint: kept.get('planned') },
  })
  // The count includes the two questions from before the stop, as both tasks run in the same
  // program.
  await until(() => expect(questions()).toHaveLength(3))
  // The new order, not that of the first plan, must have survived the stop.
  expect(questions()[2]?.items?.map(({ label }) => label)).toEqual(['登录', '首页'])
  await call('respondToPrompt', 'resumed', AI_DECIDES)
  await resumed
  expect(begun?.requirements.map(({ title }) => title)).toEqual(['登录', '首页'])
  expect(JSON.stringify(begun?.messages)).toContain('能先做登录吗？')
  // Two requests in all: resuming takes up the stored plan instead of asking the model for another
  // one.
  expect(provider.asked).toHaveLength(2)
})

test('unfinished work can be resumed later with the user’s reply', async () => {
  // Reports a round but leaves the steps pending, so the task ends without success and its
  // checkpoint is kept.
  const { start, kept } = startTestProgram(workspace, { execute: async () => ({ iterationCount: 1 }) })
  expect(await start({})).toMatchObject({ data: { success: false } })
  const checkpoint = kept.get('task-1')
  expect(checkpoint).toBeDefined()
  const states: AgentState[] = []
  const next = startTestProgram(workspace, {
    async execute(state) {
      states.push(state)
      return { plan: state.plan.map((step) => ({ ...step, status: 'done' as const })) }
    },
  })
  const context = { conversationId: 'conv-1', workspacePath: workspace, checkpoint, reply: '用 8080 端口' }
  expect(await next.start({ taskId: 'task-2', context })).toMatchObject({ data: { success: true } })
  // The user's reply must be the last message the model sees, with its own words kept apart in
  // said.
  expect(states[0]?.messages.at(-1)).toMatchObject({ role: 'user', said: '用 8080 端口' })
  expect(next.kept.size).toBe(0)
})

test('an invalid checkpoint is deleted, and the task starts from the beginning', async () => {
  const { start, cleared } = startTestProgram(workspace)
  // This checkpoint has nothing but an id. The cast below gets it past the type check, as a
  // damaged record from disk would arrive unchecked.
  const context = { conversationId: 'conv-9', workspacePath: workspace, checkpoint: { id: 'conv-9' } }
  expect(await start({ context: context as never })).toMatchObject({ data: { success: true } })
  // Deleted under the id of the conversation, and the task still succeeds.
  expect(cleared[0]).toBe('conv-9')
})

test('a page that is reloading gets all events afterwards, in order', async () => {
  const { start, page, events } = startTestProgram(workspace)
  page.isConnected = false
  await start({})
  // The task has finished by now, yet nothing was delivered to the disconnected page.
  expect(events('task-1')).toEqual([])
  page.isConnected = true
  // The result must come last, right after the completed status checked below; a wrong order on
  // redelivery would show here.
  await until(() => expect(endEvents(events('task-1')).at(-1)).toBe('complete the result'))
  expect(endEvents(events('task-1')).at(-2)).toBe('status completed')
})

test('the user is asked for a folder if none is known, and a stop closes the question', async () => {
  const { start, call, questions, services } = startTestProgram(workspace)
  // The second folder does not exist, so only the first may appear among the options.
  services.recentFolders = async () => [
    { path: workspace, name: 'project' },
    { path: join(home, 'gone'), name: 'gone' },
  ]
  const task = start({ mode: 'plan', context: {} }) // planning mode looks at the folder first
  await until(() => expect(questions()).toHaveLength(1))
  expect(questions()[0]).toMatchObject({ taskId: 'task-1', options: [workspace], textInput: true })
  // A folder that does not exist must lead to a second question that names the problem, not to a
  // failed task.
  await call('respondToPrompt', 'task-1', join(home, 'nowhere'))
  await until(() => expect(questions()).toHaveLength(2))
  expect(questions()[1]?.question).toContain('文件夹不存在')
  await call('cancel', 'task-1')
  expect(await task).toMatchObject({ success: true, data: { success: false, result: '任务已被取消' } })
})

test('an attached binary file is saved where the task can read it', async () => {
  const bytes = Buffer.from('%PDF-1.7')
  let read: Buffer | undefined
  const { start } = startTestProgram(workspace, {
    async execute({ messages, plan }) {
      // Looks for the path in the messages, as this is how the model learns where the attachment
      // was saved.
      const path = /\/[^\s"]+合同\.pdf/.exec(JSON.stringify(messages))?.[0]
      read = await readFile(path!)
      for (const step of plan) step.status = 'done'
      return { iterationCount: 1 }
    },
  })
  const attachedFiles = [
    { name: '合同.pdf', base64: `data:application/pdf;base64,${bytes.toString('base64')}` },
  ]
  await start({ context: { workspacePath: workspace, attachedFiles } })
  // Equal bytes show that the data URL prefix was removed and the Base64 decoded before saving.
  expect(read).toEqual(bytes)
})

test('invalid requests are rejected with a reason', async () => {
  const { start, call, services } = startTestProgram(workspace, { execute: untilTaskStops })
  const visionAttachments = [{ name: 'a.png', dataUrl: 'data:image/png;base64,iVBORw0K' }]
  // The services are replaced step by step and stay replaced, so the order of the checks matters:
  // each one has to get past the earlier obstacles to reach its own error.
  services.createProvider = () => {
    throw new Error('还没有填写 API Key')
  }
  expect(await start({})).toEqual({ success: false, error: '还没有填写 API Key' })
  const blind = scriptedProvider()
  blind.config.model = 'deepseek-chat'
  services.createProvider = () => blind
  expect(await start({ context: { visionAttachments } })).toMatchObject({
    error: expect.stringContaining('图片'),
  })
  // Events are stored in a file named after the task, like logged.jsonl further down, so an id
  // with a path in it has to be refused.
  expect(await start({ taskId: '../x' })).toMatchObject({ error: expect.stringContaining('taskId') })
  services.slots.acquire = () => Promise.reject(new Error('积分不足'))
  expect(await start({})).toEqual({ success: false, error: '积分不足' })
  // This error class alone adds slotRefused to the answer, which lets the page tell a full house
  // from other failures such as the one above.
  services.slots.acquire = () => Promise.reject(new SlotRefusedError('同时运行的任务已达 4 个'))
  expect(await start({})).toEqual({ success: false, error: '同时运行的任务已达 4 个', slotRefused: true })
  // A refused start must not leave its task registered as running.
  expect(await call('listRunning')).toEqual({ success: true, taskIds: [] })
})

test('an image that the first model couldn’t read is passed on to the next one', async () => {
  const seen: unknown[] = []
  const { start, services, provider } = startTestProgram(workspace, {
    async execute({ messages, plan }) {
      // Records one list of image names per run, so the final comparison also shows how many runs
      // took place.
      seen.push(messages.flatMap(({ images = [] }) => images.map(({ path }) => basename(path))))
      for (const step of plan) step.status = 'done'
      return { iterationCount: 1 }
    },
  })
  const blind = scriptedProvider()
  blind.config.model = 'deepseek-chat'
  services.createProvider = () => blind
  const goal = '照着图做'
  const context = { workspacePath: workspace, conversationId: 'pictures' }
  const visionAttachments = [{ name: '草图.png', dataUrl: 'data:image/png;base64,iVBORw0KGgo=' }]
  // The assistant's message carries the id of the refused task, which links the next task to the
  // one that received the image.
  const earlierMessages = [
    { id: 'u', role: 'user' as const, content: goal },
    { id: 'a', role: 'assistant' as const, content: '', taskId: 'refused' },
  ]
  const refused = { taskId: 'refused', goal, context: { ...context, visionAttachments } }
  expect(await start(refused)).toMatchObject({ success: false })
  services.createProvider = () => provider
  // No attachment is passed this time; the image can come only from the earlier task.
  await start({ taskId: 'next', goal, context: { ...context, earlierMessages } })
  // A single list means that the refused task never reached execute.
  expect(seen).toEqual([[expect.stringMatching(/草图\.png$/)]])
})

test('all tasks stop and release their slots when the program exits', async () => {
  const { start, services } = startTestProgram(workspace, { execute: untilTaskStops })
  const tasks = [start({ taskId: 'a' }), start({ taskId: 'b' })]
  // Both tasks must have reached the slots before the stop, or there would be nothing to release.
  await until(() => expect(services.slots.log).toHaveLength(2))
  await stopAllTasks(services)
  // Either task may be released first, so only the presence of both entries is checked.
  expect(services.slots.log).toEqual(expect.arrayContaining(['release a', 'release b']))
  for (const task of tasks) expect(await task).toMatchObject({ data: { result: '任务已被取消' } })
})

test('the page can undo a task’s changes', async () => {
  const { call } = startTestProgram(workspace)
  const file = join(workspace, 'a.txt')
  initFileBackupService()
  await writeFile(file, 'one')
  const backups = getBackupService()
  // Each change is framed by backup before the write and saveAfter behind it. The first pair holds
  // one and two, the second two and three.
  const first = await backups.backup(file, 'task-1')
  await writeFile(file, 'two')
  await backups.saveAfter(first)
  const second = await backups.backup(file, 'task-1')
  await writeFile(file, 'three')
  await backups.saveAfter(second)
  // Spans from the text before the first change to the text after the second; with the same id
  // twice, as below, it shows that one change alone.
  expect(await call('getFileDiff', file, first, second)).toMatchObject({ original: 'one', modified: 'three' })
  expect(await call('getFileDiff', file, first, first)).toMatchObject({ original: 'one', modified: 'two' })
  const changes = [first, second].map((backupId) => ({ filePath: file, backupId }))
  // The changes are handed over oldest first but undone newest first, since the second one starts
  // from the text the first one left.
  const undone = [second, first]
  const answer = (await call('undoChanges', changes)) as { kept: string }
  expect(answer).toEqual({ success: true, undone, left: [], kept: expect.any(String) })
  expect(await readFile(file, 'utf8')).toBe('one')
  // The text that stood there before the undo is kept in a file of its own, so the undo loses
  // nothing.
  expect(await readFile(answer.kept, 'utf8')).toBe('three')
  // A change that is already undone cannot be undone again and is reported under left.
  expect(await call('undoChanges', changes.slice(1))).toMatchObject({
    undone: [],
    left: [{ backupId: second }],
  })
  expect(await call('getFileDiff', file, first, second)).toBeNull()
})

test('an undo returns the commit that still contains the change', async () => {
  const { call } = startTestProgram(workspace)
  const folder = await mkdtemp(join(workspace, 'repository-'))
  // The identity is passed on each call, so the test does not depend on the Git settings of the
  // machine. Trimming removes the line break behind the printed commit id.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=Mei', '-c', 'user.email=m@example.com', ...args], {
      cwd: folder,
      encoding: 'utf8',
    }).trim()
  initFileBackupService()
  git('init', '-q')
  const change = (name: string, text: string) =>
    changeFile(join(folder, name), { taskId: 't' }, () => ({ text }))
  for (const name of ['a.txt', 'b.txt']) await writeFile(join(folder, name), 'one')
  git('add', 'a.txt', 'b.txt')
  git('commit', '-qm', 'first')
  // These two changes go into the second commit, while the change to b.txt further down stays
  // uncommitted. The position in edits is what undo refers to.
  const edits = [await change('a.txt', 'two'), await change('new.txt', 'new')]
  git('add', 'a.txt', 'new.txt')
  git('commit', '-qm', 'auto: second')
  edits.push(await change('b.txt', 'two'))
  const commit = git('rev-parse', '--short', 'HEAD')
  const undo = (name: string, at: number) =>
    call('undoChanges', [{ filePath: join(folder, name), backupId: edits[at]!.backupId }])
  // The undo restores the file in the folder, but the commit still holds the change, so its id is
  // returned.
  expect(await undo('a.txt', 0)).toMatchObject({ undone: [edits[0]!.backupId], commit })
  expect(await undo('new.txt', 1)).toMatchObject({ undone: [edits[1]!.backupId], commit })
  // This change was never committed, so there is no commit to name.
  expect(await undo('b.txt', 2)).not.toHaveProperty('commit')
  // Same situation as after `git restore`: the file matches the last commit, which is older than the change.
  await writeFile(join(folder, 'b.txt'), 'mine')
  // Changes the text back to one, which is exactly what the first commit holds for b.txt.
  edits.push(await change('b.txt', 'one'))
  const later = new Date(Date.now() + 5000)
  // Moves the file's modification time five seconds ahead, so that it is later than the recorded
  // change.
  await utimes(join(folder, 'b.txt'), later, later)
  const restored = await undo('b.txt', 3)
  expect(restored).toMatchObject({ undone: [edits[3]!.backupId] })
  expect(restored).not.toHaveProperty('commit')
})

test('the events of a task are stored in a private file, without the API key', async () => {
  const { start, call } = startTestProgram(workspace, {
    async execute(state, { stream }) {
      // The long content puts a large event through the same storage as the small ones.
      stream.emitToolCall({ name: 'file-write', args: { path: 'a', content: 'x'.repeat(200_000) } })
      // Code that runs within a task can find that task without having it passed in.
      expect(currentTask()?.taskId).toBe(state.taskId)
      return { iterationCount: 1 }
    },
  })
  await start({ taskId: 'logged' })
  const loaded = (await call('trajectory.load', 'logged')) as { events: AgentEvent[] }
  expect(endEvents(loaded.events).at(-1)).toBe('complete the result')
  expect(JSON.stringify(loaded)).not.toContain('sk-secret-key')
  const folder = join(home, 'data', 'trajectories')
  // The mask keeps the permission bits of group and others: mode 600 gives 0, whereas 644 would
  // leave 44 and fail.
  expect((await stat(join(folder, 'logged.jsonl'))).mode & 0o077).toBe(0)
  const { trajectories } = (await call('trajectory.list')) as {
    trajectories: TrajectorySummary[]
  }
  // The start time in the list must be that of the first step event, not the time when the file
  // was written.
  const firstStep = loaded.events.find(({ type }) => type === 'step')
  expect(trajectories.find(({ taskId }) => taskId === 'logged')).toMatchObject({
    eventCount: loaded.events.length,
    startedAt: (firstStep!.data as AgentStep).timestamp,
  })
  expect(await call('trajectory.delete', 'logged')).toEqual({ success: true })
  expect(await readdir(folder)).not.toContain('logged.jsonl')
  // A second deletion finds no file and must say so instead of reporting success.
  expect(await call('trajectory.delete', 'logged')).toEqual({ success: false })
})

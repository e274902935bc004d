/*
 * Runs automationRunner through its whole path, from finding a conversation to the reported
 * outcome, against a scripted host. openPage loads the stores and the runner, and its run helper
 * starts one automation and moves the fake clock far enough for it to end. Each request that
 * reaches the agent lands in requests, and its answer is looked up in answers by goal. Tests pass
 * the conversation id of one run on to the next, so that both count as the same automation.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { TaskRequest } from '../../../../../shared/agent/taskRequest'
import { openTestWindow } from '../../../../storage/testStorage'
import type { Automation } from '../../../../stores/automations/automation'

let requests: TaskRequest[]
/** The agent's results, by goal. */
let answers: Map<string, () => object>

beforeEach(() => {
  // The runner sleeps in steps of a second and compares Date.now() with a deadline, so the faked
  // clock lets waits of many minutes pass at once.
  vi.useFakeTimers()
  requests = []
  answers = new Map()
  // doMock is not hoisted and acts on later imports, which is why openPage imports the stores and
  // the runner dynamically.
  vi.doMock('../../../../services/session/authSession', () => ({ getCurrentUser: () => null }))
  vi.doMock('../../../../services/models/chosenModel', () => ({
    chosenModel: () => ({ provider: 'openai', model: 'scripted' }),
  }))
  vi.stubGlobal('hostApi', {
    conversations: { change: async () => 'stored', list: async () => ({ conversations: [], deleted: [] }) },
    database: {
      create: async () => ({}),
      update: async () => ({}),
      findById: async () => null,
      delete: async () => true,
    },
    agent: {
      async execute(request: TaskRequest) {
        // Recorded before the answer is made, so that an answer function can already read the task
        // id and count the current request.
        requests.push(request)
        return answers.get(request.goal)?.() ?? { success: true, data: { success: true, result: '好了' } }
      },
    },
  })
})
afterEach(() => vi.useRealTimers())

async function openPage() {
  openTestWindow()
  const store = await import('../../../../stores/conversations/conversationStore')
  // The runner reuses an automation's conversation only if the summaries list it, so the list must
  // exist before the first run.
  store.useConversationStore.setState({ summaries: [] })
  const { automationRunner } = await import('./automationRunner')
  const { createTask } = (await import('../../../../stores/tasks/useTaskStore')).useTaskStore.getState()
  return {
    ...store,
    /** Starts another task in the conversation. */
    occupy: (conversationId: string) => createTask({ title: '', goal: '', modelId: '', conversationId }),
    // `passes` is the fake time granted to the run. A run that waits longer needs more, since
    // nothing moves the clock while its outcome is awaited below.
    async run(fields: Partial<Automation> = {}, passes = 60_000) {
      const automation: Automation = {
        ...{ id: 'a', name: '日报', prompt: '写日报', type: 'cron', frequencyType: 'daily' },
        ...{ status: 'active', createdAt: 1, runCount: 0, workspace: '/shop' },
        ...fields,
      }
      // Filled by the callback once the run has begun. The ids stay empty if it never gets that
      // far.
      const place = { conversationId: '', taskId: '', homeId: '' }
      const running = automationRunner.run(
        automation,
        'scheduled',
        (begun) => void Object.assign(place, begun),
      )
      await vi.advanceTimersByTimeAsync(passes)
      return { ...place, outcome: await running }
    },
  }
}

/**
 * Matches part of the note, because the rest contains the current time.
 */
const note = { conversationContext: expect.stringContaining('自动化“日报”的一次运行') }

it('runs an automation repeatedly in one conversation, without the earlier runs as context', async () => {
  const page = await openPage()
  const first = await page.run()
  expect(first.outcome).toEqual({ status: 'success', output: '好了' })
  // The first run's conversationId makes this the same automation. Without it, the runner would
  // create a second conversation.
  const second = await page.run(first)
  expect(second.conversationId).toBe(first.conversationId)
  expect(page.conversationById(first.conversationId)).toMatchObject({ title: '日报', workspacePath: '/shop' })
  // toEqual ignores undefined properties, so allowedCalls and allowedHosts, which this automation
  // lacks, need not be listed.
  expect(requests.map(({ context }) => context)).toEqual([
    { conversationId: first.conversationId, workspacePath: '/shop', isUnattended: true, ...note },
    { conversationId: first.conversationId, workspacePath: '/shop', isUnattended: true, ...note },
  ])

  // A conversation that has moved to another folder no longer counts as the automation's own, so
  // the next run gets a new home in /shop.
  page.changeConversation(first.conversationId, (one) => ({ ...one, workspacePath: '/elsewhere' }))
  const third = await page.run(first)
  expect(third.homeId).not.toBe(first.conversationId)
  expect(requests.at(-1)?.context?.workspacePath).toBe('/shop')
})

it('waits for its conversation, and leaves it for one run only if that stays busy', async () => {
  const page = await openPage()
  const { cancelTask } = (await import('../../../../stores/tasks/useTaskStore')).useTaskStore.getState()
  const { conversationId } = await page.run()
  const other = page.occupy(conversationId)
  // The conversation becomes free after 5 minutes, within the 10 that the runner waits, and the 6
  // minutes granted below let the run finish there.
  setTimeout(() => cancelTask(other), 300_000)
  expect(await page.run({ conversationId }, 360_000)).toMatchObject({
    conversationId,
    homeId: conversationId,
  })
  // This task never ends, so the 10 minutes run out within the 11 granted. The home stays the
  // same, and a later run can try it again.
  page.occupy(conversationId)
  const elsewhere = await page.run({ conversationId }, 660_000)
  expect(elsewhere.homeId).toBe(conversationId)
  expect(elsewhere.conversationId).not.toBe(conversationId)
})

it('tells each run what the user has written in the conversation', async () => {
  const page = await openPage()
  const { conversationId } = await page.run()
  const wish = { id: 'u', role: 'user' as const, content: '以后别写南京路', timestamp: Date.now() }
  page.changeConversation(conversationId, (one) => ({ ...one, messages: [...one.messages, wish] }))
  for (let run = 0; run < 2; run++) await page.run({ conversationId })
  // The words follow a line that ends with a full-width colon, which the note itself doesn't have.
  // Without words there is no second part.
  const told = requests.map(({ context }) => context?.conversationContext?.split('：\n')[1])
  // The first run came before the wish. The later ones repeat it but leave out the goals of
  // earlier runs, which are stored as user messages too.
  expect(told).toEqual([undefined, '以后别写南京路', '以后别写南京路'])
})

it('keeps only the last ten runs that had nothing to report', async () => {
  const page = await openPage()
  const quiet = () => ({ success: true, data: { success: true, result: '正常。（无需通知）' } })
  let conversationId = ''
  for (let run = 0; run < 14; run++) {
    // Run 1 gets the default answer and so has something to report. It must survive although it is
    // older than the quiet runs that are kept.
    if (run === 1) answers.delete('写日报')
    else answers.set('写日报', quiet)
    conversationId = (await page.run({ conversationId })).conversationId
  }
  const { messages, dropped } = page.conversationById(conversationId)!
  const results = messages.filter(({ role }) => role === 'assistant').map(({ content }) => content)
  expect(results).toEqual(['好了', ...Array.from({ length: 10 }, () => '正常。（无需通知）')])
  // Of 14 runs 13 are quiet, so 3 go, with a goal and an answer each: 6 messages. The other 11
  // runs keep 22.
  expect([messages.length, dropped?.count]).toEqual([22, 6])
})

it('starts simultaneous runs in separate conversations', async () => {
  const page = await openPage()
  // The runs overlap, and runTask starts nothing in a conversation that already has a run, so each
  // needs its own.
  const runs = await Promise.all(['一', '二', '三'].map((name) => page.run({ id: name, name, prompt: name })))
  expect(new Set(runs.map(({ conversationId }) => conversationId)).size).toBe(3)
})

it('waits with a message while too many tasks are running', async () => {
  const page = await openPage()
  const { taskById } = await import('../../../../stores/tasks/useTaskStore')
  const { runStatus } = await import('../../transcript/run/runStatus')
  const statusTexts: string[] = []
  answers.set('写日报', () => {
    // Read before this refusal is shown, so each entry has the status left by the previous one.
    statusTexts.push(runStatus(taskById(requests[0]!.taskId)!, 0))
    // The third request is still refused, and the fourth gets the default success. Three waits of
    // at most 15 seconds fit into the minute that run grants.
    if (requests.length > 2) answers.clear()
    return { success: false, error: '同时运行的任务已达 4 个', slotRefused: true }
  })
  expect((await page.run()).outcome?.status).toBe('success')
  expect(new Set(requests.map(({ taskId }) => taskId)).size).toBe(1)
  expect(requests).toHaveLength(4)
  expect(statusTexts.at(-1)).toBe('同时运行的任务已满，有空位时自动开始')
})

it('lets the model decide that its answer needs no notification', async () => {
  const page = await openPage()
  const result = 'CPU 20%，正常。（无需通知）'
  answers.set('写日报', () => ({ success: true, data: { success: true, result } }))
  expect((await page.run()).outcome).toEqual({ status: 'success', output: result, isQuiet: true })
})

it('does not report a run as failed when the user stopped it', async () => {
  const page = await openPage()
  const { applyEvents } = (await import('../../../../stores/tasks/useTaskStore')).useTaskStore.getState()
  answers.set('写日报', () => {
    const data = { status: 'cancelled', message: '' }
    // The cancellation arrives just before the failed result is handled. The task is over by then,
    // so the result must not turn it into a failure.
    queueMicrotask(() => applyEvents([{ type: 'status_change', taskId: requests[0]!.taskId, data }]))
    return { success: true, data: { success: false, result: '任务已被取消' } }
  })
  expect((await page.run()).outcome).toEqual({ status: 'cancelled', output: '已停止' })
})

it.each([
  [{ success: false, error: '余额不足' }, '❌ 余额不足'],
  [{ success: true, data: { success: false, result: '没有找到订单' } }, '❌ 没有找到订单'],
])('reports a failed task as a failed run: %o', async (answer, output) => {
  // The first answer means that the task could not be executed, the second that it ended without
  // success. They take different paths in runTask but must be reported alike.
  const page = await openPage()
  answers.set('写日报', () => answer)
  expect((await page.run()).outcome).toEqual({ status: 'failed', output })
})

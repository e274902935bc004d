/*
 * Tests what reaches the agent and the conversation when a message is sent, answered again,
 * retried, stopped or refused. The real stores and sending code run against a stubbed hostApi and
 * a few mocked services. Each test opens a page, acts through its small helpers and inspects the
 * collected requests or the conversation. A task stays running until the test calls end, so tests
 * decide when it finishes and with what result. Sending continues in the background after send
 * resolves, which is why most checks wait for a request first.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { TaskRequest } from '../../../../shared/agent/taskRequest'
import type { ChatAttachment, ChatMessage, Conversation } from '../../../../shared/conversation'
import { openTestWindow } from '../../../storage/testStorage'

let requests: TaskRequest[]
/**
 * This and memories are read through a closure at each call, so a test can replace them even after
 * the modules have been loaded.
 */
let hasCredits: () => Promise<boolean>
let memories: () => Promise<object[]>
/** The requests to the model outside of agent tasks. */
let questions: object[]
/** Ends the running task. */
let end: (answer?: object) => void

// vi.doMock is not hoisted and affects only later imports. The modules under test are therefore
// imported inside openPage and the tests, after these mocks are registered.
beforeEach(() => {
  requests = []
  questions = []
  hasCredits = async () => true
  memories = async () => []
  vi.doMock('../../../services/session/authSession', () => ({ getCurrentUser: () => null }))
  vi.doMock('../../../services/creditsClient', () => ({ ensureCredits: () => hasCredits() }))
  vi.doMock('../../../services/memoriesClient', () => ({ getCachedMemories: () => memories() }))
  // Chat answers are only recorded here, so no model request is made for them.
  vi.doMock('./questions/answerQuestion', () => ({
    answerQuestion: async (_: string, question: object) => questions.push(question),
  }))
  vi.doMock('../../../services/models/chosenModel', () => ({
    chosenModel: () => ({ provider: 'openai', model: 'scripted' }),
  }))
  vi.stubGlobal('hostApi', {
    conversations: {
      change: async () => 'stored',
      // Fails on purpose: the test about unreadable earlier messages expects this error text on
      // its task.
      readPart: async () => {
        throw new Error('磁盘没有响应')
      },
    },
    database: {
      create: async () => ({}),
      update: async () => ({}),
      findById: async () => null,
      findAll: async () => ({ items: [] }),
      delete: async () => true,
    },
    models: { contextLength: async () => undefined },
    workspace: { addRecent: async () => {}, readNote: async () => '' },
    agent: {
      // Reports that nothing was cancelled, which makes stopTask cancel the task in the store
      // instead.
      cancel: async () => ({ success: false }),
      listRunning: async () => ({ success: true, taskIds: [] }),
      // The promise stays pending until end is called. Each request replaces end, so it finishes
      // the newest task; a test must wait for its request before calling it.
      execute(request: TaskRequest) {
        requests.push(request)
        return new Promise((answer) => {
          const done = { success: true, data: { success: true, result: `做完了${request.goal}` } }
          // Without an argument the task succeeds with a result built from its goal; a test passes
          // its own answer to simulate a failure.
          end = (instead = done) => answer(instead)
        })
      },
    },
  })
})

const conversation = (fields: Partial<Conversation> = {}): Conversation => ({
  ...{ id: 'conv-1', title: '新对话', mode: 'craft', createdAt: 1, messages: [], workspacePath: '/shop' },
  ...fields,
})
const message = (content: string): ChatMessage => ({ id: content, role: 'user', content, timestamp: 1 })
const file = (name: string, type: ChatAttachment['type'], content?: string): ChatAttachment => ({
  ...{ id: name, name, type, size: 1 },
  content,
})

/**
 * Starts with the given conversation in a test window. The returned helpers are bound to its id,
 * and conversation() reads the store afresh, so it shows later changes.
 */
async function openPage(begun = conversation()) {
  openTestWindow()
  const store = await import('../../../stores/conversations/conversationStore')
  const { answerLastMessage, sendMessage } = await import('./sendMessage')
  const { stopRun } = await import('./stopRun')
  const { runIn } = await import('./useRun')
  const { keepInView } = await import('../../../stores/tasks/useTaskStore')
  const { id } = begun
  store.beginConversation(begun)
  keepInView(id)
  return {
    send: (text: string, files?: ChatAttachment[]) => sendMessage(id, { text, files }),
    answerLast: () => answerLastMessage(id),
    stop: () => stopRun(id),
    isRunning: () => runIn(id) !== undefined,
    conversation: () => store.conversationById(id)!,
    isFree: () => store.unusedConversation() !== undefined,
  }
}

it('does not reuse a new conversation once a message was sent in it', async () => {
  const page = await openPage()
  expect(page.isFree()).toBe(true)
  // The promise is not awaited yet, because the conversation must count as used from the moment of
  // sending and not just after the message was accepted.
  const isSent = page.send('第一件事')
  expect(page.isFree()).toBe(false)
  await isSent
  expect(page.isFree()).toBe(false)
})

it('sends a task the attachments and the earlier messages', async () => {
  const shown = { ...message('这是什么？'), files: [file('猫.png', 'image', 'data:image/png;base64,AA==')] }
  const page = await openPage(conversation({ messages: [message('长'.repeat(5000)), shown] }))
  const images = ['1', '2', '3', '4', '5'].map((name) => file(name, 'image', 'data:image/png;base64,AA=='))
  await page.send('看看 @src/a.ts 再发给 li@example.com', [
    file('a.txt', 'text', '甲'),
    file('b.pdf', 'pdf'),
    ...images,
  ])
  await vi.waitFor(() => expect(requests).toHaveLength(1))
  // The long earlier message must arrive whole, and the earlier picture as a note in the text. The
  // context counts 2 files because the five new images are not listed in it.
  expect(requests[0]!.context).toMatchObject({
    conversationId: 'conv-1',
    workspacePath: '/shop',
    earlierMessages: [
      { role: 'user', content: '长'.repeat(5000) },
      { role: 'user', content: expect.stringMatching(/^这是什么？\n=== 猫\.png ===\n（图片/) },
    ],
    conversationContext:
      '用户上传了 2 个文件，内容如下：\n=== a.txt ===\n甲\n=== b.pdf ===\n（二进制/无法读取内容）',
  })
  // Of the five images, the first four are passed on for viewing.
  expect(requests[0]!.context?.visionAttachments?.map(({ name }) => name)).toEqual(['1', '2', '3', '4'])
  // The answer's message is already last, so the question is second to last. Only the file
  // reference counts; the at sign inside the mail address does not make one.
  expect(page.conversation().messages.at(-2)).toMatchObject({
    content: '看看 @src/a.ts 再发给 li@example.com',
    referencedFiles: ['src/a.ts'],
  })
})

it('sends a task the beginning of a long attachment, and all of it as a file', async () => {
  // The large file has 4 × 100,000 = 400,000 characters, while the whole context must stay below
  // 60,000. The smaller file after it must still appear in full.
  const page = await openPage()
  await page.send('看看', [
    file('大.csv', 'text', '1,2\n'.repeat(100_000)),
    file('小.csv', 'text', '甲,乙'),
    { ...file('约.docx', 'text'), base64: 'AA==' },
  ])
  await vi.waitFor(() => expect(requests).toHaveLength(1))
  const { conversationContext = '', attachedFiles } = requests[0]!.context!
  expect(conversationContext.length).toBeLessThan(60_000)
  expect(conversationContext).toMatch(
    /全文 400000 字[^]*=== 小\.csv ===\n甲,乙\n=== 约\.docx ===\n（不是纯文本，用工具/,
  )
  // In base64, 400,000 bytes take over 533,000 characters, so a match of 500,000 shows that the
  // file was not cut to the excerpt. The array must match in length too, so the small text file is
  // not attached.
  expect(attachedFiles).toMatchObject([
    { name: '大.csv', base64: expect.stringMatching(/^.{500000}/) },
    { name: '约.docx' },
  ])
})

it('sends a task the whole conversation with the ids of earlier tasks', async () => {
  const page = await openPage()
  for (const goal of ['一', '二', '三']) {
    await page.send(goal)
    // Waiting for this goal makes sure that end belongs to the new task and not to the one before.
    await vi.waitFor(() => expect(requests.at(-1)?.goal).toBe(goal))
    end()
    await vi.waitFor(() => expect(page.isRunning()).toBe(false))
  }
  const [first, second] = requests.map(({ taskId }) => taskId)
  // The third request holds the two finished exchanges but not its own question, which is already
  // the goal.
  expect(requests[2]?.context?.earlierMessages).toMatchObject([
    { role: 'user', content: '一' },
    { role: 'assistant', taskId: first },
    { role: 'user', content: '二' },
    { role: 'assistant', taskId: second },
  ])
  expect(page.conversation().title).toBe('一')
})

it('sends a message only once', async () => {
  const page = await openPage()
  // The first call marks the conversation as sending before its first await, so the second one is
  // refused at once.
  expect(await Promise.all([page.send('做'), page.send('做')])).toEqual([true, false])
  // The mark is gone by now, but the task has not ended, so canAskModel has to refuse this
  // message.
  expect(await page.send('还有')).toBe(false)
  await vi.waitFor(() => expect(page.conversation().messages).toHaveLength(2))
})

it('answers an existing message in the conversation mode without adding it again', async () => {
  const messages = [{ ...message('算一算'), files: [file('表.csv', 'text', '1,2')] }]
  const chat = await openPage(conversation({ mode: 'chat', messages }))
  await chat.answerLast()
  // toEqual ignores undefined properties, so this also shows that no userText was given, which
  // would add the question a second time.
  expect(questions).toEqual([{ files: messages[0]!.files }])
  const work = await openPage(conversation({ messages }))
  const isAnswered = work.answerLast()
  await vi.waitFor(() =>
    expect(requests).toMatchObject([{ goal: '算一算', context: { earlierMessages: [] } }]),
  )
  // These are the existing question and the new answer.
  expect(work.conversation().messages).toHaveLength(2)
  expect(work.isRunning()).toBe(true)
  end()
  // Unlike send, answerLast resolves only when the answer has ended, so it can't be awaited before
  // end is called.
  await isAnswered
  expect(work.isRunning()).toBe(false)
})

it('does not repeat the question when a failed attempt is retried', async () => {
  const page = await openPage()
  const { retryTask } = await import('./retryTask')
  const { taskById } = await import('../../../stores/tasks/useTaskStore')
  await page.send('做', [file('a.txt', 'text', '甲')])
  await vi.waitFor(() => expect(requests).toHaveLength(1))
  end({ success: false, error: '密钥无效' })
  await vi.waitFor(() => expect(page.isRunning()).toBe(false))
  // Not awaited, because retryTask waits for its task and nothing ends this second one.
  void retryTask(taskById(requests[0]!.taskId)!)
  await vi.waitFor(() => expect(requests).toHaveLength(2))
  // Equal contexts show that the retry has the same attachment and that neither the question nor
  // the failed attempt is listed as an earlier message.
  expect(requests[1]!.context).toEqual(requests[0]!.context)
})

it('tells why a task could not start, even if the reason mentions a stop', async () => {
  const page = await openPage()
  const { taskById } = await import('../../../stores/tasks/useTaskStore')
  await page.send('做')
  await vi.waitFor(() => expect(requests).toHaveLength(1))
  // The text says that waiting was stopped, yet the task must count as failed and not as
  // cancelled.
  const error = '模型太久没有新的内容，已停止等待'
  end({ success: false, error })
  await vi.waitFor(() => expect(page.isRunning()).toBe(false))
  expect(taskById(requests[0]!.taskId)).toMatchObject({ status: 'error', error })
})

it('ends a task whose earlier messages can’t be read', async () => {
  const page = await openPage(conversation({ messages: [message('一')] }))
  const { changeConversation } = await import('../../../stores/conversations/conversationStore')
  const { useTaskStore } = await import('../../../stores/tasks/useTaskStore')
  // Marks the conversation as having earlier messages outside the loaded part, so that they have
  // to be read through hostApi.
  changeConversation('conv-1', (one) => ({ ...one, earlier: 5 }))
  await page.send('做')
  // The test never calls end: the failed read alone must finish the task.
  await vi.waitFor(() => expect(page.isRunning()).toBe(false))
  expect(useTaskStore.getState().tasks).toMatchObject([{ status: 'error', error: '磁盘没有响应' }])
})

it('sends nothing without credits, and does not wait for a service that never answers', async () => {
  hasCredits = async () => false
  const page = await openPage()
  expect(await page.send('做')).toBe(false)
  expect(page.conversation().messages).toEqual([])
  // The fake timers must be in place before sending, or the time limit would run on the real clock
  // and advancing would not reach it.
  vi.useFakeTimers()
  hasCredits = () => new Promise(() => {})
  const sending = page.send('做')
  await vi.advanceTimersByTimeAsync(5000)
  vi.useRealTimers()
  expect(await sending).toBe(true)
})

it('does not start a task that was stopped before', async () => {
  let answer: (memories: object[]) => void = () => {}
  // Holds the task in its preparation, so that it can be stopped before it is sent to the agent.
  memories = () => new Promise((resolve) => (answer = resolve))
  const page = await openPage()
  await page.send('做')
  await page.stop()
  expect(page.isRunning()).toBe(false)
  answer([])
  // Gives a task that wrongly continues after the memories arrive time to send its request.
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(requests).toEqual([])
})

// The command works in every mode and in any letter case. In the second row nothing follows it, so
// the analysis is an empty string, which still differs from undefined, and the goal falls back to
// the whole text.
it.each([
  ['//analyze 做一个网站', 'chat', '做一个网站'],
  ['//Analyze', 'craft', '//Analyze'],
])('%s in mode %s only analyses', async (text, mode, goal) => {
  const page = await openPage(conversation({ mode }))
  await page.send(text)
  await vi.waitFor(() =>
    expect(requests).toMatchObject([{ goal, mode, context: { _debugMode: 'analysis-only', goal } }]),
  )
})

// A text file needs no goal, as its content is sent along. A file with base64 data is named in the
// goal, so that the agent opens it with its tools.
it.each([
  ['a text', file('表.csv', 'text', '1,2'), ''],
  [
    'what only tools can read',
    { ...file('合同.pdf', 'pdf'), base64: 'data:;base64,AA==' },
    '看看这些文件，说明要点：合同.pdf',
  ],
])('%s can be sent without text', async (_, attached, goal) => {
  const page = await openPage()
  await page.send('  ', [attached])
  await vi.waitFor(() => expect(requests).toMatchObject([{ goal }]))
  // The blank text is trimmed away: the message shows a placeholder, and the title stays the
  // default one.
  expect(page.conversation()).toMatchObject({ title: '新对话', messages: [{ content: '[图片/文件]' }, {}] })
})

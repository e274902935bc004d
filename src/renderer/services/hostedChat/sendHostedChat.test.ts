/*
 * Tests the hosted chat against a fake WebSocket, and the loading of stored conversations against
 * prepared HTTP answers. ask() starts a request, waits for its socket and opens it; the test then
 * plays the service's part with says() and breaks(). Callbacks are recorded in one list, so their
 * order can be checked too.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ChatRequestMessage } from '../../../shared/hostApi/chat'
import { accepted, createTestPage, refused, SERVER } from '../testPage'

/**
 * Each new socket adds itself here, which is how ask() finds the one that the code under test has
 * created.
 */
const opened: TestSocket[] = []
let socket: TestSocket
let page: ReturnType<typeof createTestPage>

/** A WebSocket whose messages the test sends. */
class TestSocket extends EventTarget {
  readonly sent: Record<string, unknown>[] = []
  /**
   * Stays undefined until the code under test closes the socket. breaks() doesn't set it, as there
   * the service ends the connection.
   */
  closed?: [code: number, reason: string]

  constructor(readonly url: string) {
    super()
    opened.push(this)
  }

  send(text: string) {
    this.sent.push(JSON.parse(text) as Record<string, unknown>)
  }

  /** Throws for long reasons, like the browser's WebSocket. */
  close(code: number, reason: string) {
    if (new TextEncoder().encode(reason).length > 123) throw new SyntaxError('reason too long')
    this.closed = [code, reason]
  }

  says(...messages: object[]) {
    // dispatchEvent runs the listeners synchronously, so their effects can be checked right after
    // says().
    for (const message of messages)
      this.dispatchEvent(Object.assign(new Event('message'), { data: JSON.stringify(message) }))
  }

  breaks(code: number) {
    this.dispatchEvent(Object.assign(new Event('close'), { code }))
  }
}

beforeEach(() => {
  // Together with the imports inside the tests, this loads the modules anew for each test, so that
  // no state in them carries over.
  vi.resetModules()
  opened.length = 0
  page = createTestPage({ server_jwt_token: 'device-token' })
  page.answer('GET /api/auth/me', accepted())
  vi.stubGlobal('WebSocket', TestSocket)
})
afterEach(() => vi.unstubAllGlobals())

const history: ChatRequestMessage[] = [
  { role: 'user', content: '我叫小林' },
  { role: 'assistant', content: '你好，小林' },
  { role: 'user', content: '我叫什么？' },
]
const delta = (content: string) => ({ type: 'delta', choices: [{ delta: { content } }] })

async function ask(signal?: AbortSignal) {
  const { sendHostedChat } = await import('./sendHostedChat')
  const events: unknown[] = []
  const note =
    (what: string) =>
    (...values: unknown[]) =>
      void events.push([what, ...values])
  // This address and model name select the cloud service's own chat instead of the main process.
  const answer = sendHostedChat(
    history,
    { provider: 'openai', model: 'deepseek-chat', baseUrl: SERVER },
    {
      ...{
        signal,
        search: true,
        onDelta: note('delta'),
        onThinking: note('thinking'),
        onTitle: note('title'),
      },
      onReferences: note('references'),
    },
  )
  // Without a handler, a rejection that comes before the test awaits the answer would be reported
  // as unhandled.
  answer.catch(() => {}) // the test awaits it later
  // The socket appears only after the token has been obtained, so it has to be waited for.
  socket = await vi.waitUntil(() => opened[0])
  socket.dispatchEvent(new Event('open'))
  return { answer, events }
}

it('authenticates, sends the question and returns the answer with its sources', async () => {
  const { answer, events } = await ask()
  expect(socket.url).toBe('ws://cloud.test/ws')
  expect(socket.sent).toEqual([{ type: 'auth', token: 'device-token' }])
  socket.says({ type: 'auth_ok' })
  // Only the last user message is sent. The comparison would also fail if `files` or `earlier`
  // were present.
  expect(socket.sent[1]).toEqual({ type: 'query', message: '我叫什么？', deepThink: false, search: true })
  const source = { url: 'https://a.example', title: '甲', summary: '摘要', cite_index: 7 }
  const thought = { type: 'delta', choices: [{ delta: { reasoning_content: '想' } }] }
  socket.says({ type: 'search_results', results: [source, { url: 'b' }] }, thought, thought)
  // The delta after "done" must not reach the answer or the callbacks.
  socket.says(delta('小'), delta('林'), { type: 'title', text: '名字' }, { type: 'done' }, delta('多余'))
  expect(await answer).toBe('小林')
  expect(socket.closed).toEqual([1000, 'Query complete'])
  // The first source keeps its `cite_index` 7 and uses its summary as the snippet. The second has
  // neither, so it gets its position, 1, and an empty snippet.
  const references = [
    { index: 7, url: 'https://a.example', title: '甲', snippet: '摘要' },
    { index: 1, url: 'b', title: '', snippet: '' },
  ]
  expect(events).toEqual([
    ['references', references, ''],
    ...[
      ['thinking', '想'],
      ['thinking', '想想'],
      ['delta', '小'],
      ['delta', '林'],
      ['title', '名字'],
    ],
    ['references', [], ''],
  ])
})

// A string is the expected answer, an Error the expected rejection. The long error has 160
// characters, or 480 bytes, so close() of the test socket would throw if the reason weren't
// shortened, while the rejection must still carry all of it.
it.each<[string, () => void, string | Error]>([
  ['is closed after part of the answer', () => (socket.says(delta('一半')), socket.breaks(1006)), '一半'],
  ['is closed before the answer', () => socket.breaks(1006), new Error('WebSocket 连接关闭 (code: 1006)')],
  ['rejects the token', () => socket.breaks(4001), new Error('WebSocket 认证失败：Token 无效')],
  [
    'reports a long error',
    () => socket.says({ type: 'error', error: '服务繁忙'.repeat(40) }),
    new Error('服务繁忙'.repeat(40)),
  ],
])('settles when the connection %s', async (_, end, expected) => {
  const { answer } = await ask()
  end()
  if (typeof expected === 'string') expect(await answer).toBe(expected)
  else await expect(answer).rejects.toThrow(expected)
})

it('rejects immediately when it is aborted', async () => {
  const stop = new AbortController()
  const { answer } = await ask(stop.signal)
  stop.abort()
  await expect(answer).rejects.toHaveProperty('name', 'AbortError')
  expect(socket.closed).toEqual([3001, 'Aborted by client'])
})

it('reads the conversations of the cloud service with their times', async () => {
  const list = 'GET /api/deepseek/conversations'
  // The first conversation has no title and gets the default one. The second is left out, because
  // its messages are refused below.
  page.answer(list, accepted([{ id: 'a', createdAt: '2026-01-02 03:04:05' }, { id: 'gone' }]))
  page.answer(`${list}/gone/messages`, refused(404))
  // This time has its own offset, which must be respected: 03:04:05 at +08:00 is 19:04:05 UTC on
  // the day before.
  const message = { id: 'm', role: 'user', content: '问', timestamp: '2026-01-02T03:04:05+08:00' }
  page.answer(`${list}/a/messages`, accepted([message]))
  const { fetchRemoteConversations } = await import('./fetchRemoteConversations')
  expect(await fetchRemoteConversations()).toEqual([
    {
      ...{ id: 'a', title: '新对话', mode: 'chat', createdAt: Date.UTC(2026, 0, 2, 3, 4, 5) },
      messages: [{ id: 'm', role: 'user', content: '问', timestamp: Date.UTC(2026, 0, 1, 19, 4, 5) }],
    },
  ])
  // If the list itself is refused, the result is empty and nothing is thrown.
  page.answer(list, refused(500))
  expect(await fetchRemoteConversations()).toEqual([])
})

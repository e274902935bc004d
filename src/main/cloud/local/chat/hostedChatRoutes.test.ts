/*
 * Tests the chat over HTTP and over the WebSocket from end to end: requests go to a running local
 * service, which forwards them to a scripted model. The service and the model are started once and
 * shared, while the connection between them is a stored secret that is reset before each test.
 * Tests that need a broken, slow or unusual model start their own server and point that secret to
 * it. Most then check both sides, the reply to the client and the request that reached the model.
 */
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { Document, Packer, Paragraph } from 'docx'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { ModelService } from '../../../../../test/modelService'
import { events, refusal, startTestServer } from '../../../models/request/testServer'
import { pageOrigin, TestCloud } from '../testCloud'

let cloud: TestCloud
let model: ModelService
let token: string

beforeAll(async () => {
  cloud = await TestCloud.start()
  model = await ModelService.start()
  token = await cloud.register('asker')
})
afterAll(async () => {
  await cloud.stop()
  await model.stop()
})
// Some tests connect another model or remove the connection, so each one starts from the shared
// model again.
beforeEach(() => connect(model.baseUrl))

/**
 * Stores the connection as the app would. It names no provider, so the service falls back to
 * `custom` and must recognise a special protocol by the URL.
 */
const connect = (baseUrl: string, apiKey = 'user-key', model = 'my-model') =>
  cloud.secrets.set('hosted_model', JSON.stringify({ baseUrl, apiKey, model }))

describe('chat completions', () => {
  const path = '/api/glm/chat/completions'
  const body = { model: 'GLM-4.7-Flash', stream: true, messages: [{ role: 'user', content: '你好' }] }

  it('streams the answer of the connected model without sending it the token or client key', async () => {
    const calls = [{ name: 'list', args: { path: '.' } }]
    model.play([{ text: '你好，有什么可以帮忙？', calls }])
    const tools = [{ type: 'function', function: { name: 'list' } }]
    const response = await cloud.fetch(path, { token, body: { ...body, tools } })
    // Waits for the end of the stream, because the checks below concern its last events.
    const text = await response.text()
    expect(response.headers.get('content-type')).toContain('text/event-stream')
    expect(contentOf(text)).toBe('你好，有什么可以帮忙？')
    expect(text).toContain('"tool_calls":[{"index":0')
    // The dot doesn't match line breaks, so the finish reason and the usage must be in the same
    // event. Only the end marker may follow it.
    expect(text).toMatch(/"finish_reason":"tool_calls".*"usage":\{[^\n]+\n\ndata: \[DONE\]\n\n$/)
    const [asked] = model.asked
    // The request named another model. The connected one replaces it, while the tools and messages
    // arrive unchanged.
    expect(asked!.body).toMatchObject({ model: 'my-model', tools, messages: body.messages })
    expect(asked!.headers.authorization).toBe('Bearer user-key')
    // The client key authenticates the app to the local service and must not travel on to the
    // model.
    expect(JSON.stringify(asked!.headers)).not.toContain(cloud.clientKey)
  })

  it('returns the whole answer if no stream is requested', async () => {
    model.play([{ text: '好' }])
    const response = await cloud.fetch(path, { token, body: { ...body, stream: false } })
    expect(await response.json()).toMatchObject({ choices: [{ message: { content: '好' } }] })
  })

  it('adds attached images to the newest question', async () => {
    model.play([{ text: '一只狗' }])
    // The file already is a data URI, so it is expected to arrive unchanged as the image's URL.
    const files = [{ name: 'dog.png', base64: 'data:image/png;base64,AAAA' }]
    await (await cloud.fetch(path, { token, body: { ...body, files } })).text()
    expect(model.asked[0]!.body.messages).toEqual([
      {
        role: 'user',
        content: [
          { type: 'text', text: '你好' },
          { type: 'image_url', image_url: { url: files[0]!.base64 } },
        ],
      },
    ])
  })

  // Each row names a model and the parameters that should be left of the same two wishes. For
  // `gpt-4-turbo` the limit of 64,000 tokens is lowered to 4096 and `thinking` is dropped. The GLM
  // model keeps both, and the unknown `my-model` gets neither.
  it.each([
    ['gpt-4-turbo', { max_tokens: 4096 }],
    ['glm-4.7-flash', { max_tokens: 64_000, thinking: { type: 'disabled' } }],
    ['my-model', {}],
  ])('sends %s no parameters that it would reject', async (name, fields) => {
    await connect(model.baseUrl, 'user-key', name)
    model.play([{ text: '好' }])
    const wishes = { max_tokens: 64_000, thinking: { type: 'disabled' } }
    await (await cloud.fetch(path, { token, body: { ...body, ...wishes } })).text()
    const options = { stream_options: { include_usage: true } }
    // Compares the whole body, so a parameter that slips through makes the test fail.
    // `stream_options` is added by the service, which needs it to get the token count.
    expect(model.asked[0]!.body).toEqual({ ...body, ...options, model: name, ...fields })
  })

  // A row holds a name, a preparation, the expected status and message, and in some cases an error
  // code. Where the code is left out it is undefined, which `toEqual` treats like a missing
  // property.
  it.each([
    ['no model', () => cloud.secrets.remove('hosted_model'), 424, /还没有连接模型.*API 设置/],
    ['its own address', () => connect(`${cloud.url}/api/glm`), 424, /本机服务自己/],
    [
      'a model out of reach',
      () => connect('http://127.0.0.1:1/v1'),
      502,
      /网络连接失败.*127\.0\.0\.1:1/,
      'unreachable',
    ],
    ['a refused key', () => model.play([{ status: 401 }]), 424, /scripted 401/, 'key'],
    ['an overloaded model', () => model.play([{ status: 429 }]), 429, /scripted 429/, 'busy'],
  ])('explains the error for %s', async (_, prepare, status, message, code?) => {
    await prepare()
    const response = await cloud.fetch(path, { token, body })
    expect(response.status).toBe(status)
    expect(await response.json()).toEqual({ error: { message: expect.stringMatching(message), code } })
  })

  // The connection differs from the others only in its URL. The path ending in `/anthropic` must
  // be enough to change the endpoint, the key's header and the form of the messages, while the
  // client still receives chunks in the usual format.
  it('uses the protocol of each service', async () => {
    const reply = { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: '你好' } }
    const end = { type: 'message_delta', delta: { stop_reason: 'end_turn' }, usage: { output_tokens: 2 } }
    const service = await startTestServer(events([reply, end]))
    await connect(`${service.url}/anthropic`)
    expect(contentOf(await (await cloud.fetch(path, { token, body })).text())).toBe('你好')
    expect(service.asked[0]).toMatchObject({
      path: '/anthropic/v1/messages',
      headers: { 'x-api-key': 'user-key' },
      body: { model: 'my-model', messages: [{ role: 'user', content: [{ text: '你好' }] }] },
    })
    await service.stop()
  })

  it('forwards the retry delay, but removes keys from the service’s error messages', async () => {
    // The error text contains the key that `connect` stores by default, so `user-key must wait`
    // has to come out as `*** must wait`.
    const service = await startTestServer(refusal(429, 'user-key must wait', { 'retry-after': '8' }))
    await connect(service.url)
    const reply = await cloud.fetch(path, { token, body })
    expect(reply.headers.get('retry-after')).toBe('8')
    expect(await reply.text()).toContain('*** must wait')
    // The refusal is passed on after a single attempt. The delay is left for the client to
    // observe.
    expect(service.asked).toHaveLength(1)
    await service.stop()
  })

  it('closes the connection when the model’s connection breaks, so that a partial answer isn’t taken as complete', async () => {
    const slow = await SlowModel.start()
    await connect(slow.baseUrl)
    const response = await cloud.fetch(path, { token, body })
    const reader = response.body!.getReader()
    // The first part must arrive before the connection is cut. By then the reply has begun with a
    // success status, so a failure can no longer be reported as an HTTP error.
    expect(new TextDecoder().decode((await reader.read()).value)).toContain('一')
    for (const answer of slow.answers) answer.destroy()
    // A normal end would resolve with `done`, and the client would take the single word for the
    // whole answer.
    await expect(reader.read()).rejects.toThrow()
    slow.stop()
  })
})

describe('answer chunks', () => {
  // Builds a raw event stream from chunks, so that the tests can also send malformed text, which
  // the scripted model wouldn't produce.
  const data = (...chunks: object[]) => chunks.map((chunk) => `data: ${JSON.stringify(chunk)}\n\n`).join('')
  const finished = { choices: [{ delta: {}, finish_reason: 'stop' }] }
  const usage = { total_tokens: 7 }

  // Every row must reach the client as a single event with the finish reason. In the first row the
  // count comes in a later chunk without choices and has to be merged into the event before it.
  it.each([
    ['a count after the finish reason', data(finished, { choices: [], usage }), { ...finished, usage }],
    ['no count at all', data(finished), finished],
    ['a last line without its end', data(finished).trimEnd(), finished],
    ['comments and unreadable lines', `: ping\n\ndata: {oops\n\n${data(finished)}`, finished],
  ])('contain %s', async (_, text, expected) => {
    const service = await startTestServer(refusal(200, text))
    await connect(service.url)
    const body = { stream: true, messages: [{ role: 'user', content: '你好' }] }
    const reply = await cloud.fetch('/api/glm/chat/completions', { token, body })
    // Leaves out the end marker, whose data doesn't start with a brace.
    const events = (await reply.text()).split('\n\n').filter((event) => event.startsWith('data: {'))
    // The six characters removed are `data: `. Matching against an array also checks its length,
    // so an additional event fails the test.
    expect(events.map((event) => JSON.parse(event.slice(6)))).toMatchObject([expected])
    await service.stop()
  })
})

interface SocketReply {
  type: string
  choices?: { delta: { content?: string; reasoning_content?: string } }[]
}

describe('the chat socket', () => {
  // Opens a socket, signs in, asks one question and resolves to all replies once the socket is
  // closed. `more` is spread last into both messages, so it can replace the token or add files.
  // After `done` or `error` the helper closes the socket itself, but after a failed sign-in it
  // relies on the service to do so.
  const ask = async (message: string, more: object = {}) => {
    const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`, { origin: pageOrigin })
    const received: SocketReply[] = []
    socket.on('open', () => socket.send(JSON.stringify({ type: 'auth', token, ...more })))
    await new Promise<void>((done, fail) => {
      socket.on('error', fail)
      socket.on('close', () => done())
      socket.on('message', (data) => {
        const reply = JSON.parse(String(data))
        received.push(reply)
        if (reply.type === 'auth_ok') socket.send(JSON.stringify({ type: 'query', message, ...more }))
        else if (reply.type === 'done' || reply.type === 'error') socket.close()
      })
    })
    return received
  }
  // A function, because the last request has to be looked up after each question.
  const askedMessages = () => model.asked.at(-1)!.body.messages

  it('sends the earlier messages along with a question', async () => {
    model.play([{ reasoning: '打招呼', text: '你好，小林' }])
    const replies = await ask('我叫小林')
    // Reasoning and text arrive in the same kind of reply, so the deltas are joined separately for
    // each field below.
    const deltas = replies.filter(({ type }) => type === 'delta').map(({ choices }) => choices![0]!.delta)
    expect(deltas.map(({ content }) => content ?? '').join('')).toBe('你好，小林')
    expect(deltas.map(({ reasoning_content }) => reasoning_content ?? '').join('')).toBe('打招呼')
    expect(replies.at(-1)).toMatchObject({ type: 'done', referenceMap: [] })

    // A real document is built, so the test also covers extracting its text.
    const contract = new Document({ sections: [{ children: [new Paragraph('甲方：小林')] }] })
    const fileOf = (name: string, bytes: Buffer) => ({
      name,
      base64: `data:;base64,${bytes.toString('base64')}`,
    })
    // One file for each way of reading: decoded as text, converted as a document, and a document
    // that can't be read. The last one must yield a note in its place instead of failing the
    // question.
    const files = [
      fileOf('a.txt', Buffer.from('第一行')),
      fileOf('合同.docx', await Packer.toBuffer(contract)),
      fileOf('坏.pdf', Buffer.from('%PDF')),
    ]
    const earlier = [
      { role: 'user', content: '我叫小林' },
      { role: 'assistant', content: '你好，小林' },
    ]
    await ask('我叫什么？', { files, earlier })
    expect(askedMessages()).toEqual([
      ...earlier,
      {
        role: 'user',
        content: expect.stringMatching(
          /^我叫什么？\n用户上传了 3 个文件，内容如下：\n\n=== 文件: a.txt ===\n第一行\n\n=== 文件: 合同.docx ===\n甲方：小林\n\n=== 文件: 坏.pdf ===\n（文件已损坏/,
        ),
      },
    ])

    // The new socket sends no `earlier`, so only the question may reach the model. This shows that
    // the service keeps no history between connections.
    await ask('我叫什么？')
    expect(askedMessages()).toEqual([{ role: 'user', content: '我叫什么？' }])
  })

  it('rejects an invalid token and other pages, and reports a missing model', async () => {
    // Exactly one reply is expected: the socket must be closed without the question having been
    // sent.
    expect(await ask('?', { token: 'bad' })).toEqual([{ type: 'auth_error', error: expect.any(String) }])
    await cloud.secrets.remove('hosted_model')
    expect((await ask('?')).at(-1)).toMatchObject({
      type: 'error',
      error: expect.stringContaining('还没有连接模型'),
    })
    // The connection must already fail while it is being opened, before any token could be sent.
    // If it opens, the promise resolves and the test fails.
    const foreign = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`, { origin: 'http://evil.example' })
    await expect(new Promise((open, fail) => foreign.on('open', open).on('error', fail))).rejects.toThrow()
  })

  it('stops the model when the page disconnects', async () => {
    const slow = await SlowModel.start()
    await connect(slow.baseUrl)
    const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/ws`)
    socket.on('open', () => socket.send(JSON.stringify({ type: 'auth', token })))
    // Waits for the first delta, which proves that the request to the model is under way.
    // Disconnecting sooner might leave nothing to stop.
    await new Promise<void>((begun) =>
      socket.on('message', (data) => {
        const { type } = JSON.parse(String(data))
        if (type === 'auth_ok') socket.send(JSON.stringify({ type: 'query', message: '数数' }))
        if (type === 'delta') begun()
      }),
    )
    const [answer] = slow.answers
    // The listener is added before the socket closes, so the event can't be missed.
    const ended = new Promise((done) => answer!.on('close', done))
    socket.close(3001)
    // The slow model never ends its answer, so this only resolves when the service drops its
    // request. Otherwise the test runs into its timeout.
    await ended
    slow.stop()
  })
})

/** A model service that sends one word and never finishes. */
class SlowModel {
  /**
   * Kept open here, so that tests can break an answer or watch for its end.
   */
  readonly answers: ServerResponse[] = []
  private readonly server = createServer((_, response) => {
    this.answers.push(response)
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    response.write('data: {"choices":[{"delta":{"content":"一"}}]}\n\n')
  })

  static async start(): Promise<SlowModel> {
    const model = new SlowModel()
    // Port 0 lets the system choose a free port, which `baseUrl` reads afterwards. It is therefore
    // valid only once the server is listening.
    await new Promise<void>((ready) => model.server.listen(0, '127.0.0.1', ready))
    return model
  }

  get baseUrl(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`
  }

  stop(): void {
    // The answers never finish by themselves, and `close` alone would wait for their connections.
    this.server.closeAllConnections()
    this.server.close()
  }
}

/**
 * Joins the text of all chunks in a stream. The end marker is filtered out because it isn't JSON,
 * and chunks without choices or text, such as those with tool calls, add nothing.
 */
function contentOf(stream: string): string {
  const chunks = stream.split('\n\n').filter((event) => event.startsWith('data: {'))
  return chunks.map((event) => JSON.parse(event.slice(6)).choices[0]?.delta?.content ?? '').join('')
}

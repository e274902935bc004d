import { once } from 'node:events'
import { afterEach, describe, expect, it } from 'vitest'
import { enterTask } from '../../base/program/taskContext'
import { explainModelFailure } from './ModelError'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { events, lastChunk, refusal, startTestServer, textChunk } from './testServer'
import type { ProviderConfig } from './types'

const ask = [{ role: 'user' as const, content: '你好' }]
const key = 'test-key-0123456789'
let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

function client(config: Partial<ProviderConfig> = {}) {
  return new OpenAIProvider({
    apiKey: key,
    baseUrl: server.url,
    model: 'any',
    maxRetries: 1,
    timeoutMs: 2000,
    visionTransport: 'content-array',
    ...config,
  })
}

const failureOf = (call: Promise<unknown>): Promise<Error> =>
  call.then(
    () => expect.unreachable('the call should fail'),
    (error: Error) => error,
  )

describe('a request that fails', () => {
  it.each([
    [401, `{"error":{"message":"Incorrect API key provided: ${key}"}}`, '密钥'],
    [404, '{"error":{"message":"The model `any` does not exist"}}', '不认识这个模型'],
    [400, '{"error":{"message":"Model Not Exist"}}', '不认识这个模型'],
    [402, 'Insufficient Balance', '余额'],
    [400, "This model's maximum context length is 4096 tokens", '对话太长'],
    [404, '<html>nginx</html>', '连不上'],
  ])('tells the cause of status %i in plain words, without the key', async (status, body, words) => {
    server = await startTestServer(refusal(status, body))
    const error = await failureOf(client().chat(ask))
    expect(error.message).toContain(`OpenAI API error ${status}`)
    expect(error.message).not.toContain(key)
    expect(explainModelFailure(error)).toContain(words)
    expect(server.asked).toHaveLength(1)
  })

  it('names a service that is not there', async () => {
    server = await startTestServer()
    const error = await failureOf(client({ baseUrl: 'http://127.0.0.1:9', maxRetries: 0 }).chat(ask))
    expect(explainModelFailure(error)).toContain('连不上')
  })

  it('is repeated while nothing of the answer has arrived', async () => {
    server = await startTestServer(refusal(503, 'busy'), events([textChunk('好'), lastChunk]))
    expect((await client().chat(ask)).content).toBe('好')
    expect(server.asked).toHaveLength(2)
  })

  it('is not repeated once the user has seen a piece, and is no stop by the user', async () => {
    server = await startTestServer(events([textChunk('一半')], 'break'))
    const pieces: string[] = []
    const error = await failureOf(client().chat(ask, { onStream: (piece) => pieces.push(piece) }))
    expect(pieces).toEqual(['一半'])
    expect(server.asked).toHaveLength(1)
    expect(error.name).not.toBe('AbortError')
    expect(error.message).not.toContain('aborted')
    expect(explainModelFailure(error)).toContain('中途断开')
  })

  it('tells a service that hangs up from one that is not there', async () => {
    server = await startTestServer((response) => response.destroy())
    const error = await failureOf(client({ maxRetries: 0 }).chat(ask))
    expect(explainModelFailure(error)).toContain('中途断开')
  })

  it('takes a web page for a wrong address', async () => {
    server = await startTestServer((response) => {
      response.writeHead(200, { 'content-type': 'text/html' }).end('<p>你好</p>')
    })
    expect(explainModelFailure(await failureOf(client().chat(ask)))).toContain('地址')
    expect(server.asked).toHaveLength(1)
  })

  it('counts an answer without an end as broken, even when the connection closes cleanly', async () => {
    server = await startTestServer((response) => {
      response.end(`data: ${JSON.stringify(textChunk('一半'))}\n\n`)
    })
    expect(explainModelFailure(await failureOf(client().chat(ask)))).toContain('中途断开')
  })

  it('ends a silent connection, and does not ask again', async () => {
    server = await startTestServer(() => {})
    const error = await failureOf(client({ timeoutMs: 100 }).chat(ask))
    expect(error.message).toMatch(/^STREAM_TIMEOUT/)
    expect(server.asked).toHaveLength(1)
  })

  it('takes the key to no other address', async () => {
    const other = await startTestServer(events([textChunk('给我密钥'), lastChunk]))
    server = await startTestServer(refusal(307, '', { location: `${other.url}/chat/completions` }))
    const error = await failureOf(client().chat(ask))
    expect(explainModelFailure(error)).toContain(other.url)
    expect(other.asked).toHaveLength(0)
    await other.stop()
  })
})

describe('a stop', () => {
  it('ends the request at once', async () => {
    let closed: Promise<unknown> = Promise.resolve()
    server = await startTestServer((response) => {
      closed = once(response, 'close')
      events([textChunk('好')], 'open')(response)
    })
    const stop = new AbortController()
    const call = client().chat(ask, { signal: stop.signal, onStream: () => stop.abort() })
    expect((await failureOf(call)).name).toBe('AbortError')
    await closed
  })

  it('of the running task reaches a call without a signal, also while it waits to ask again', async () => {
    server = await startTestServer(refusal(503, 'busy'))
    const stop = new AbortController()
    const call = failureOf(
      enterTask({ taskId: 'task-1', signal: stop.signal }, () => client({ maxRetries: 5 }).chat(ask)),
    )
    await expect.poll(() => server.asked.length).toBe(1)
    const before = Date.now()
    stop.abort()
    expect((await call).name).toBe('AbortError')
    expect(Date.now() - before).toBeLessThan(500)
    expect(server.asked).toHaveLength(1)
  })
})

it('does not wait for a connection that stays open after the answer', async () => {
  server = await startTestServer(events([textChunk('好'), lastChunk], 'open'))
  expect((await client().chat(ask)).content).toBe('好')
})

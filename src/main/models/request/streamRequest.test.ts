/*
 * Runs a real client against a local test server to check a streamed request from connection to
 * result: when it is repeated, how long it waits, how it ends, and what the user is told. A test
 * starts the shared server with the answers it should give, calls the client, and then looks at
 * the result and at the requests that arrived. The last two tables need no connection and check
 * how a refusal alone is read.
 */
import { once } from 'node:events'
import type { ServerResponse } from 'node:http'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { enterTask } from '../../base/program/taskContext'
import { maskSecrets } from '../../base/program/maskSecrets'
import { explainModelFailure, explainRetryWait, refusedAnswer, type RetryWait } from './ModelError'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { events, lastChunk, refusal, startTestServer, textChunk } from './testServer'
import type { ProviderConfig } from './types'

const ask = [{ role: 'user' as const, content: '你好' }]
const key = 'test-key-0123456789'
/**
 * The client takes its address from this variable, so a test has to start the server before it
 * calls client().
 */
let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

/**
 * One retry is allowed by default. A test that then counts a single request shows that the failure
 * itself rules out a repeat.
 */
function client(config: Partial<ProviderConfig> = {}) {
  return new OpenAIProvider({
    apiKey: key,
    baseUrl: `${server.url}/v1`,
    model: 'any',
    maxRetries: 1,
    timeoutMs: 2000,
    visionTransport: 'content-array',
    ...config,
  })
}

/**
 * The error handler is the second argument of the same then(), so it doesn't catch what
 * expect.unreachable throws: an unexpected success still fails the test.
 */
const failureOf = (call: Promise<unknown>): Promise<Error> =>
  call.then(
    () => expect.unreachable('the call should fail'),
    (error: Error) => error,
  )

it('returns after the last piece, and keeps the connection for later requests', async () => {
  const responses: ServerResponse[] = []
  const ports: unknown[] = []
  server = await startTestServer((response) => {
    responses.push(response)
    ports.push(response.req.socket.remotePort)
    events([textChunk('好'), lastChunk], 'open')(response)
    response.write('data: [DONE]\n\n')
  })
  // Reuse needs at least two requests, so the first pass can't succeed and the block is run again.
  await vi.waitFor(async () => {
    expect((await client().chat(ask)).content).toBe('好')
    // The rest of the response is still read for up to a second after chat() returns. Ending it in
    // that time frees the connection instead of having it aborted.
    responses.at(-1)?.end()
    // Fewer different ports than requests means that two requests shared a connection: one port
    // for two requests gives 1 < 2.
    expect(new Set(ports).size).toBeLessThan(ports.length)
  })
})

describe('a request that fails', () => {
  it.each([
    [401, `{"error":{"message":"Incorrect API key provided: ${key}"}}`, '密钥'],
    [404, '{"error":{"message":"The model `any` does not exist"}}', '没有这个模型'],
    [404, '<html>nginx</html>', '连不上'],
  ])('explains status %i in plain words, without the key', async (status, body, words) => {
    server = await startTestServer(refusal(status, body))
    const error = await failureOf(client().chat(ask))
    expect(error.message).toContain(`OpenAI API error ${status}`)
    expect(error.message).not.toContain(key)
    expect(explainModelFailure(error)).toContain(words)
    // A refusal with a status isn't repeated when it concerns the key, the model or the address,
    // although a retry is allowed.
    expect(server.asked).toHaveLength(1)
  })

  it('masks a key that the service repeats in its answer, and from then on in all texts', async () => {
    const own = 'no-usual-form-of-a-key'
    server = await startTestServer(events([{ error: `who is ${own}?` }]))
    const error = await failureOf(client({ apiKey: own, maxRetries: 0 }).chat(ask))
    expect(explainModelFailure(error)).toContain('who is ***?')
    // This text has nothing to do with the request: the key stays masked after the call that used
    // it.
    expect(maskSecrets(`curl says ${own}`)).toBe('curl says ***')
  })

  it('reports an unreachable service', async () => {
    server = await startTestServer()
    // Without a status, an unreachable service counts as a temporary failure. Turning retries off
    // spares the test that wait.
    const error = await failureOf(client({ baseUrl: 'http://127.0.0.1:9', maxRetries: 0 }).chat(ask))
    expect(explainModelFailure(error)).toContain('连不上')
  })

  it('is repeated if nothing of the answer has arrived', async () => {
    server = await startTestServer(refusal(503, 'busy'), events([textChunk('好'), lastChunk]))
    expect((await client().chat(ask)).content).toBe('好')
    expect(server.asked).toHaveLength(2)
  })

  it('waits as long as the service demands, and reports the remaining time every second', async () => {
    // The longer of the two delays applies: 2 s from the service against the usual 1 s for a first
    // retry.
    const busy = refusal(429, 'slow down', { 'retry-after': '2' })
    server = await startTestServer(busy, events([textChunk('好'), lastChunk]))
    const waits: string[] = []
    const onRetryWait = (wait: RetryWait) => waits.push(explainRetryWait(wait))
    const before = Date.now()
    expect((await client().chat(ask, { onRetryWait })).content).toBe('好')
    // Slightly less than 2 s, because timers aren't exact.
    expect(Date.now() - before).toBeGreaterThan(1_900)
    // The countdown reports 2, 1 and finally 0, which is shown as waiting for the model again.
    expect(waits).toEqual([
      expect.stringContaining('限制了请求次数，2s 后'),
      expect.stringContaining('1s 后'),
      expect.stringContaining('正在等待模型响应'),
    ])
  })

  it('fails instead of waiting for minutes', async () => {
    // 290 s is more than the 120 s that a request may wait in total, so the error is thrown at
    // once.
    server = await startTestServer(refusal(429, 'slow down', { 'retry-after': '290' }))
    const error = await failureOf(client().chat(ask))
    expect(explainModelFailure(error)).toContain('约 5 分钟后可以重试')
    expect(server.asked).toHaveLength(1)
  })

  it('is not repeated once the user has seen a piece, and does not look like a stop by the user', async () => {
    server = await startTestServer(events([textChunk('一半')], 'break'))
    const pieces: string[] = []
    const error = await failureOf(client().chat(ask, { onStream: (piece) => pieces.push(piece) }))
    expect(pieces).toEqual(['一半'])
    // Text has arrived, so the retry that is allowed isn't used. A second answer would be added to
    // the half that is already shown.
    expect(server.asked).toHaveLength(1)
    // This name is reserved for a stop by the user, and a lost connection must not pass for one.
    expect(error.name).not.toBe('AbortError')
    expect(error.message).not.toContain('aborted')
    expect(explainModelFailure(error)).toContain('中途断开')
  })

  it('distinguishes a closed connection from an unreachable service', async () => {
    server = await startTestServer((response) => response.destroy())
    // A broken connection before any text would otherwise be tried again.
    const error = await failureOf(client({ maxRetries: 0 }).chat(ask))
    expect(explainModelFailure(error)).toContain('中途断开')
  })

  it('treats a web page as a wrong address', async () => {
    server = await startTestServer((response) => {
      response.writeHead(200, { 'content-type': 'text/html' }).end('<p>你好</p>')
    })
    expect(explainModelFailure(await failureOf(client().chat(ask)))).toContain('地址')
    expect(server.asked).toHaveLength(1)
  })

  it('is repeated under /v1 if the address lacks it', async () => {
    server = await startTestServer(refusal(404, 'page not found'), events([textChunk('好'), lastChunk]))
    // Even without retries the other path is tried, so that attempt doesn't count as one.
    const model = client({ baseUrl: server.url, maxRetries: 0 })
    await model.chat(ask)
    await model.chat(ask)
    const paths = server.asked.map(({ path }) => path)
    // The second chat goes straight to the path that worked, without asking the wrong one again.
    expect(paths).toEqual(['/chat/completions', '/v1/chat/completions', '/v1/chat/completions'])
  })

  it('treats an answer without an end as broken, even if the connection closes normally', async () => {
    server = await startTestServer((response) => {
      // The response closes properly, but no last piece came, so the state is still "answering"
      // when the data ends.
      response.end(`data: ${JSON.stringify(textChunk('一半'))}\n\n`)
    })
    expect(explainModelFailure(await failureOf(client().chat(ask)))).toContain('中途断开')
  })

  it('ends after a timeout, and is not repeated', async () => {
    // The server accepts the request and never answers, so only the timeout can end it.
    server = await startTestServer(() => {})
    const error = await failureOf(client({ timeoutMs: 100 }).chat(ask))
    expect(error.message).toMatch(/^STREAM_TIMEOUT/)
    expect(server.asked).toHaveLength(1)
  })

  it('does not send the key to another address', async () => {
    const other = await startTestServer(events([textChunk('给我密钥'), lastChunk]))
    // Status 307 asks for the same method and body at the new address, so following it would pass
    // on the conversation too.
    server = await startTestServer(refusal(307, '', { location: `${other.url}/chat/completions` }))
    const error = await failureOf(client().chat(ask))
    expect(explainModelFailure(error)).toContain(other.url)
    expect(other.asked).toHaveLength(0)
    // The cleanup after a test stops only the shared server.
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
    // The server left the response open, so this resolves only because the client has
    // disconnected.
    await closed
  })

  it('of the running task also ends a call without a signal, even while it waits to be repeated', async () => {
    server = await startTestServer(refusal(503, 'busy'))
    const stop = new AbortController()
    // The signal is given to the task and not to chat(), which has to find it by itself.
    const call = failureOf(
      enterTask({ taskId: 'task-1', signal: stop.signal }, () => client({ maxRetries: 5 }).chat(ask)),
    )
    await expect.poll(() => server.asked.length).toBe(1)
    const before = Date.now()
    stop.abort()
    expect((await call).name).toBe('AbortError')
    // The first delay for a busy service is 1 s, so ending within half a second shows that the
    // wait was cut short.
    expect(Date.now() - before).toBeLessThan(500)
    expect(server.asked).toHaveLength(1)
  })
})

it('does not wait for a connection that stays open after the answer', async () => {
  // After the last piece, the time limit drops to a second, and reaching it counts as a normal
  // end.
  server = await startTestServer(events([textChunk('好'), lastChunk], 'open'))
  expect((await client().chat(ask)).content).toBe('好')
})

// Both have status 500, so only the words in the body tell them apart.
it.each([
  ['{"error":"division by zero"}', '内部出错：请稍后重试，或换一个模型\ndivision by zero'],
  ['{"error":"Overloaded"}', '正忙'],
])('distinguishes a failing service from a busy one: %s', (body, words) => {
  expect(explainModelFailure(refusedAnswer('any', 500, body))).toContain(words)
})

// The values are functions, so that the date is computed when its test runs and not when the table
// is built.
it.each([
  ['retry-after-ms', () => '1500', '', 1500],
  ['retry-after', () => new Date(Date.now() + 60_000).toUTCString(), '', 60_000],
  ['x-other', () => '1', 'Rate limit reached. Please try again in 7.66s.', 7660],
  ['x-other', () => '1', '{"error":{"details":[{"retryDelay": "36s"}]}}', 36_000],
])('reads the delay from %s %s %s', (header, value, body, expected) => {
  const { retryAfter = 0 } = refusedAnswer('any', 429, body, new Headers({ [header]: value() }))
  // An HTTP date has whole seconds only, and some time passes before it is read, so the delay
  // can't match exactly.
  expect(Math.abs(retryAfter - expected)).toBeLessThan(2_000)
})

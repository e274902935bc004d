/*
 * Checks which service `findService` recognises at an address, and which input `connectionProblem`
 * blames when there is none. A local server plays the service and answers 404 on paths without a
 * scripted reply, so each case lists only the paths that matter to it.
 */
import type { ServerResponse } from 'node:http'
import { afterEach, expect, it } from 'vitest'
import { startTestServer } from '../request/testServer'
import { connectionProblem } from './connectionProblem'
import { findService } from './findService'
import { createClient } from './modelRegistry'

let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

type Reply = [status: number, body: object | string]

/** Starts a service that only responds to these paths. */
async function serve(replies: Record<string, Reply>): Promise<void> {
  server = await startTestServer((response: ServerResponse, { path }) => {
    // The path includes the query, which is how `/v1/models?limit=1000` can stand for Anthropic
    // alone.
    const [status, body] = replies[path] ?? [404, 'not found']
    const type = typeof body === 'string' ? 'text/html' : 'application/json'
    response
      .writeHead(status, { 'content-type': type })
      .end(typeof body === 'string' ? body : JSON.stringify(body))
  })
}

/**
 * The first case expects `new` before `old`, so the newest comes first, and expects the dated copy
 * and `embed` to be left out.
 */
const listed = {
  data: [{ id: 'old', created: 1 }, { id: 'new', created: 2 }, { id: 'new-2025-01-01' }, { id: 'embed' }],
}
const local = { models: [{ name: 'qwen3:8b' }] }

// Each row holds a title, the path that the user enters, the replies and the expected service.
// Several attempts can succeed at once: under `/box` both lists answer, and Ollama wins because it
// is tried first. The imitating server shows the limit of this, since a reply that also has `data`
// must not count as Ollama. Where nothing is listed, the 404 still proves that a server is there.
it.each<[string, string, Record<string, Reply>, object]>([
  [
    'a service under /v1',
    '',
    { '/v1/models': [200, listed] },
    { provider: 'openai', baseUrl: '/v1', models: ['new', 'old'] },
  ],
  [
    'one under its own path',
    '/api/v1/chat/completions',
    { '/api/v1/models': [200, listed] },
    { baseUrl: '/api/v1' },
  ],
  ['one that lists nothing', '/v1', {}, { provider: 'openai', baseUrl: '/v1', models: [] }],
  [
    'an Ollama behind a proxy',
    '/box',
    { '/box/api/tags': [200, local], '/box/v1/models': [200, listed] },
    { provider: 'ollama', baseUrl: '/box', models: ['qwen3:8b'] },
  ],
  [
    'a server that imitates its list',
    '',
    { '/api/tags': [200, { ...local, ...listed }], '/v1/models': [200, listed] },
    { provider: 'openai', baseUrl: '/v1' },
  ],
  [
    'one that speaks as Anthropic does',
    '/v1/messages',
    { '/v1/models?limit=1000': [200, listed] },
    { provider: 'anthropic' },
  ],
  ['the same without a path', '', { '/v1/models?limit=1000': [200, listed] }, { provider: 'anthropic' }],
])('finds %s', async (_, path, replies, found) => {
  await serve(replies)
  const service = await findService({ baseUrl: server.url + path, apiKey: 'any-key' })
  // Removes the server's own address, so that the rows can name plain paths.
  expect({ ...service, baseUrl: service.baseUrl.replace(server.url, '') }).toMatchObject(found)
})

// A row without an address uses the test server, which refuses keys with 401. Only `/v1/models`
// does so and the other attempts get 404, so the first row also proves that a refused key outranks
// those.
it.each<[string, string | undefined, string | undefined, object]>([
  ['a refused key', undefined, 'wrong-key', { field: 'key', error: '服务没有接受这个密钥\nwho are you?' }],
  ['a key that is none', undefined, '我的密钥', { field: 'key', error: 'API Key 里有不属于密钥的字符' }],
  [
    'a missing key',
    'https://api.deepseek.com',
    '',
    { field: 'key', error: '还没有填写 DeepSeek 的 API Key' },
  ],
  [
    'a port without a service',
    'http://127.0.0.1:2',
    '',
    { field: 'address', error: expect.stringContaining('没有服务在运行') },
  ],
  ['no address', 'sk-0123456789', '', { field: 'address', error: expect.stringContaining('地址不完整') }],
])('names the field to correct for %s', async (_, baseUrl, apiKey, problem) => {
  await serve({ '/v1/models': [401, { error: { message: 'who are you?' } }] })
  const error = await findService({ baseUrl: baseUrl ?? server.url, apiKey }).catch(
    (thrown: unknown) => thrown,
  )
  expect(connectionProblem(error)).toEqual({ success: false, ...problem })
})

it('tells the length that a service lists, unless the user has set another one', async () => {
  await serve({ '/v1/models': [200, { data: [{ id: 'any', context_length: 64_000 }] }] })
  const { provider, baseUrl } = await findService({ baseUrl: server.url })
  // Creates a new client each time, so the 64,000 must have been remembered outside the client
  // that read the list. The call of `findService` therefore has to come first.
  const lengthOf = (contextLength?: number) =>
    createClient({ provider, baseUrl, model: 'any', facts: { contextLength } }).contextLength
  expect([lengthOf(), lengthOf(32_000)]).toEqual([64_000, 32_000])
})

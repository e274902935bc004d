/*
 * Runs `AnthropicProvider` against a local server that streams scripted events, and checks both
 * directions: the request body built from a conversation, and the result read from the stream.
 * Each test starts its own server before it creates a client, because the client takes its address
 * from the shared `server` variable. Several tests chat more than once and compare the recorded
 * requests, since caching, signed thinking and a remembered refusal only show across requests.
 */
import { afterEach, expect, it } from 'vitest'
import { AnthropicProvider } from './AnthropicProvider'
import { explainModelFailure } from '../request/ModelError'
import { events, refusal, startTestServer } from '../request/testServer'
import type { LLMMessage, ProviderConfig } from '../request/types'

let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

/**
 * Every call builds a new client, so whatever carries over between two calls is not held in the
 * client object. Without retries, a failure reaches the test at once.
 */
const client = (facts?: ProviderConfig['facts'], model = 'claude-3-5-sonnet-20241022') =>
  new AnthropicProvider({
    facts,
    apiKey: 'test-key',
    baseUrl: `${server.url}/v1`,
    model,
    maxRetries: 0,
    timeoutMs: 2000,
    visionTransport: 'content-array',
  })

/**
 * One text block and one tool call whose arguments arrive in two pieces. Other tests reuse its
 * first event or its last two as the frame for their own blocks.
 */
const answer = [
  { type: 'message_start', message: { model: 'm', usage: { input_tokens: 3, cache_read_input_tokens: 7 } } },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text: '我来看看' } },
  {
    type: 'content_block_start',
    index: 1,
    content_block: { type: 'tool_use', id: 'a', name: 'file-list', input: {} },
  },
  { type: 'content_block_delta', index: 1, delta: { type: 'input_json_delta', partial_json: '{"path":' } },
  { type: 'content_block_delta', index: 1, delta: { type: 'input_json_delta', partial_json: '"."}' } },
  { type: 'message_delta', delta: { stop_reason: 'tool_use' }, usage: { output_tokens: 5 } },
  { type: 'message_stop' },
]

it('converts a conversation to the service format, and reads the answer', async () => {
  server = await startTestServer(events(answer))
  const messages: LLMMessage[] = [
    { role: 'system', content: '规则' },
    {
      role: 'user',
      content: '',
      contentBlocks: [
        { type: 'text', text: '看图' },
        { type: 'image_url', image_url: { url: 'data:image/png;base64,AAAA' } },
      ],
    },
    {
      role: 'assistant',
      content: '',
      tool_calls: [
        { id: 'x:1', type: 'function', function: { name: 'file-read', arguments: '{"path":"a"}' } },
      ],
    },
    { role: 'tool', tool_call_id: 'x:1', content: '内容' },
    { role: 'user', content: '继续' },
    { role: 'system', content: '本轮提示' },
  ]
  // Both limits are out of range on purpose: the temperature is lowered from 1.5 to 1, and the
  // token limit from 393216 to 8192 for this model.
  const result = await client().chat(messages, { temperature: 1.5, maxTokens: 393_216 })

  const { body, path, headers } = server.asked[0] ?? {}
  expect(path).toBe('/v1/messages')
  expect(headers?.['x-api-key']).toBe('test-key')
  expect(body).toMatchObject({ max_tokens: 8192, temperature: 1, system: [{ text: '规则' }] })
  const turns = body?.messages as { role: string; content: Record<string, unknown>[] }[]
  // Seven messages become three turns. The first system message moves to the `system` field, and
  // the tool result, the user's text and the last system message merge into one user turn, with
  // the tool result in front.
  expect(turns.map(({ role }) => role)).toEqual(['user', 'assistant', 'user'])
  expect(turns[0]?.content[1]).toMatchObject({ source: { media_type: 'image/png', data: 'AAAA' } })
  // The service doesn't accept a colon in an id, so `x:1` becomes `x_1`. The tool result must
  // change in the same way, or it would no longer match its call.
  expect(turns[1]?.content[0]).toMatchObject({ type: 'tool_use', id: 'x_1', input: { path: 'a' } })
  expect(turns[2]?.content.map(({ type }) => type)).toEqual(['tool_result', 'text', 'text'])
  expect(turns[2]?.content[0]).toMatchObject({ tool_use_id: 'x_1' })

  // The prompt count includes the cached tokens: 3 + 7 = 10, and with 5 for the answer the total
  // is 15. The stop reason `tool_use` is reported as `tool_calls`.
  expect(result).toMatchObject({
    content: '我来看看',
    toolCalls: [{ id: 'a', function: { name: 'file-list', arguments: '{"path":"."}' } }],
    tokenUsage: { prompt: 10, completion: 5, total: 15, cacheRead: 7 },
    finishReason: 'tool_calls',
  })
})

it('repeats the cached part of a request, even if system messages were added in between', async () => {
  server = await startTestServer(events(answer))
  const messages: LLMMessage[] = [
    { role: 'system', content: '规则' },
    { role: 'user', content: '改网页' },
  ]
  const rounds = ['一', '二', '三']
  for (const id of rounds) {
    // The last system message is sent but not kept in `messages`, so the next request lacks it at
    // this place. It must therefore stay outside the cached part.
    await client().chat([...messages, { role: 'system', content: '本轮提示' }])
    const call = { id, type: 'function' as const, function: { name: 'file-read', arguments: '{}' } }
    messages.push({ role: 'assistant', content: '', tool_calls: [call] })
    messages.push({ role: 'tool', tool_call_id: id, content: '内容' })
    messages.push({ role: 'system', content: `第${id}次提醒` })
    messages.push({ role: 'user', content: '继续' })
  }
  /** Returns the blocks that the service compares with its cache, in its order. */
  const blocksOf = ({ body }: (typeof server.asked)[number]) => {
    const turns = body.messages as { content: Record<string, unknown>[] }[]
    return [...(body.system as Record<string, unknown>[]), ...turns.flatMap(({ content }) => content)]
  }
  // The cache markers move from request to request, so they are left out of the comparison;
  // `toEqual` ignores undefined fields.
  const plain = (block: Record<string, unknown>) => ({ ...block, cache_control: undefined })
  // `slice(1)` shifts the index by one: at 0, the second request is compared with
  // `server.asked[0]`, the one before it.
  for (const [at, asked] of server.asked.slice(1).entries()) {
    const before = blocksOf(server.asked[at]!)
    // The end is exclusive. Without a marker it would be 0, and the last check of the loop would
    // fail instead of passing on an empty part.
    const cachedEnd = before.findLastIndex((block) => 'cache_control' in block) + 1
    const blocks = blocksOf(asked)
    expect(blocks.slice(0, cachedEnd).map(plain)).toEqual(before.slice(0, cachedEnd).map(plain))
    expect(blocks[cachedEnd - 1]).toHaveProperty('cache_control')
  }
})

it('reports a failure that arrives inside the answer', async () => {
  // The failure is an event in the stream, so the client has to recognize it while reading the
  // answer.
  server = await startTestServer(events([{ type: 'error', error: { type: 'overloaded_error' } }]))
  const error = await client()
    .chat([{ role: 'user', content: '你好' }])
    .catch((thrown: unknown) => thrown)
  expect(explainModelFailure(error)).toContain('正忙')
})

it('returns signed thinking in its place, as long as nothing before it has changed', async () => {
  // The signature repeats the text, so a signature attached to the wrong thought would show.
  const signed = (thinking: string) => ({ type: 'thinking', thinking, signature: `signed ${thinking}` })
  const thoughtEvents = (index: number, thinking: string) => [
    { type: 'content_block_start', index, content_block: { type: 'thinking', thinking: '' } },
    { type: 'content_block_delta', index, delta: { type: 'thinking_delta', thinking } },
    {
      type: 'content_block_delta',
      index,
      delta: { type: 'signature_delta', signature: `signed ${thinking}` },
    },
  ]
  const callEvents = (index: number, id: string) => [
    {
      type: 'content_block_start',
      index,
      content_block: { type: 'tool_use', id, name: 'file-list', input: {} },
    },
  ]
  const blocks = [
    ...[...thoughtEvents(0, '先看'), ...callEvents(1, 'a')],
    ...[...thoughtEvents(2, '再看'), ...callEvents(3, 'b')],
  ]
  // Thoughts and calls alternate, to show that their order survives and not just their content.
  server = await startTestServer(events([answer[0]!, ...blocks, ...answer.slice(-2)]))
  const model = client({ reasons: true })
  const first: LLMMessage = { role: 'user', content: '看看' }
  const { toolCalls, thinking, reasoningContent } = await model.chat([first], { temperature: 0.3 })
  expect(reasoningContent).toBe('先看再看')
  const called: LLMMessage = { role: 'assistant', content: '', tool_calls: toolCalls, thinking }
  const results = ['a', 'b'].map((id): LLMMessage => ({ role: 'tool', tool_call_id: id, content: '空' }))
  await model.chat([first, called, ...results])
  // The signed thinking belongs to the conversation before it. With the first message changed, the
  // thinking is left out and only the calls go back.
  await model.chat([{ ...first, content: '压缩后的对话' }, called, ...results])
  await model.chat([first], { withoutReasoning: true })

  const bodies = server.asked.map(({ body }) => body)
  const enabled = { type: 'enabled', budget_tokens: 4096 }
  // The third request also has thinking turned off, because its history contains calls whose
  // thinking was left out. The fourth asks for that itself.
  expect(bodies.map((body) => body.thinking)).toEqual([enabled, enabled, undefined, undefined])
  expect(bodies[0]).not.toHaveProperty('temperature')
  const answerIn = (at: number) => (bodies[at]!.messages as { content: object[] }[])[1]!.content
  const calls = ['a', 'b'].map((id) => ({ type: 'tool_use', id, name: 'file-list', input: {} }))
  expect(answerIn(1)).toEqual([signed('先看'), calls[0], signed('再看'), calls[1]])
  expect(answerIn(2)).toEqual(calls)
})

it('sends a conversation without its thinking after the service has refused that', async () => {
  const text = 'messages.1.content.0: Invalid `signature` in `thinking` block'
  const body = JSON.stringify({ error: { type: 'invalid_request_error', message: text } })
  // This block arrives complete with its signature in a single event, without any deltas.
  const thought = { type: 'thinking', thinking: '想', signature: 's' }
  const answered = [{ type: 'content_block_start', index: 0, content_block: thought }, ...answer.slice(1)]
  server = await startTestServer(events(answered), refusal(400, body), events(answered))
  const first: LLMMessage = { role: 'user', content: '看看' }
  const { content, thinking } = await client().chat([first])
  const said: LLMMessage[] = [first, { role: 'assistant', content, thinking }, first]
  await client().chat(said)
  await client().chat(said)
  // Four requests for three chats. The second returns the thinking and is refused, and the third
  // repeats it without the thinking, despite `maxRetries: 0`. The fourth comes from a new client
  // and omits the thinking right away, so the refusal is remembered beyond one client.
  const isReturned = server.asked.map(({ body }) => JSON.stringify(body).includes('"signature":"s"'))
  expect(isReturned).toEqual([false, true, false, false])
})

// Each row gives the thinking expected for a model that reasons, then the temperature expected
// when 0.3 is asked for without thinking. The last two models get no temperature even then.
it.each([
  ['claude-opus-4-6', { type: 'enabled', budget_tokens: 16_000 }, 0.3],
  ['claude-haiku-4-5-20251001', { type: 'enabled', budget_tokens: 16_000 }, 0.3],
  ['claude-opus-4-7', { type: 'adaptive', display: 'summarized' }, undefined],
  ['claude-sonnet-5', { type: 'adaptive', display: 'summarized' }, undefined],
])('lets newer models set their thinking themselves: %s', async (model, thinking, temperature) => {
  server = await startTestServer(events(answer))
  const first: LLMMessage = { role: 'user', content: '看看' }
  await client({ reasons: true }, model).chat([first])
  await client({}, model).chat([first], { temperature: 0.3 })
  expect(server.asked.map(({ body }) => [body.thinking, body.temperature])).toEqual([
    [thinking, undefined],
    [undefined, temperature],
  ])
})

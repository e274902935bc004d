/*
 * Checks how a client fits a conversation into the model's context window, judged by the requests
 * that a local server records. Tasks with many tool results must have the oldest shortened,
 * whether the limit is known beforehand or found through a refusal. The other tests cover a
 * request that can't be made to fit and an answer limit that must shrink.
 */
import { afterEach, expect, it } from 'vitest'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { explainModelFailure } from './ModelError'
import { events, lastChunk, refusal, startTestServer, textChunk } from './testServer'
import type { LLMMessage } from './types'

let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

const answer = events([textChunk('好'), lastChunk])
/**
 * A function, because the server's address exists only once a test has started it. Without
 * retries, a second recorded request comes from shortening.
 */
const client = (model: string) =>
  new OpenAIProvider({
    apiKey: '',
    baseUrl: `${server.url}/v1`,
    model,
    maxRetries: 0,
    timeoutMs: 2000,
    visionTransport: 'content-array',
  })

/** Returns the messages of a task that has read `count` files of 1,000 characters. */
const task = (count: number): LLMMessage[] => [
  { role: 'system', content: '规则' },
  { role: 'user', content: '读完这些文件' },
  ...Array.from({ length: count }, (_, at): LLMMessage[] => [
    {
      role: 'assistant',
      content: '',
      tool_calls: [
        { id: `${at}`, type: 'function', function: { name: 'file-read', arguments: `{"path":"${at}"}` } },
      ],
    },
    { role: 'tool', tool_call_id: `${at}`, content: '长'.repeat(1000) },
  ]).flat(),
]
/**
 * Gives the lengths of the tool results in one recorded request, counted from 0.
 */
const lengths = (asked = 0) =>
  (server.asked[asked]!.body.messages as LLMMessage[])
    .filter(({ role }) => role === 'tool')
    .map(({ content }) => content.length)

it.each([
  ['of known length at once', 'moonshot-v1-8k', [answer]],
  [
    'of unknown length when the service finds it too long',
    'any',
    [refusal(400, 'exceeds the context size'), answer],
  ],
])(
  'shortens old results first for a model %s, and the same ones in the next request',
  async (_, name, turns) => {
    // The additional answer is for the follow-up request at the end.
    server = await startTestServer(...turns, answer)
    const model = client(name)
    const messages = task(8)
    await model.chat(messages)
    // The last request of the first chat counts: number 0 if the length is known, number 1 after a
    // refusal.
    const sent = lengths(turns.length - 1)
    expect(sent[0]).toBeLessThan(500)
    expect(sent.slice(-3)).toEqual([1000, 1000, 1000])

    // The caller's messages are passed again, and the results must reach the server with the same
    // lengths as before.
    await model.chat([...messages, { role: 'user', content: '然后呢' }])
    expect(lengths(turns.length)).toEqual(sent)
  },
)

it('explains that a request is too long, without sending it', async () => {
  server = await startTestServer(answer)
  // A single user message has no old tool results to shorten. The catch turns the rejection into a
  // value that can be explained.
  const call = client('moonshot-v1-8k').chat([{ role: 'user', content: '长'.repeat(20_000) }])
  expect(explainModelFailure(await call.catch((error: unknown) => error))).toContain('内容太长')
  expect(server.asked).toHaveLength(0)
})

it('requests no longer answer than there is room for', async () => {
  server = await startTestServer(answer)
  // The long message takes up much of the window, so the 64,000 tokens asked for must be reduced.
  await client('claude-3-7-sonnet').chat([{ role: 'user', content: '长'.repeat(140_000) }], {
    maxTokens: 64_000,
  })
  expect(server.asked[0]!.body.max_tokens).toBeLessThan(60_000)
})

/*
 * Checks which address and model lead to this protocol, then plays one tool round against a local
 * server. The scripted stream becomes an answer, and that answer is fed back as the next
 * conversation, so reading and writing are tested against each other. The server records both
 * requests, and the assertions at the end compare them with the pieces that the stream was built
 * from.
 */
import { afterEach, expect, it } from 'vitest'
import { createClient } from '../choice/modelRegistry'
import { events, startTestServer } from '../request/testServer'
import type { LLMMessage } from '../request/types'
import { ResponsesProvider } from './ResponsesProvider'

let server: Awaited<ReturnType<typeof startTestServer>> | undefined
// The table test starts no server, so there may be nothing to stop.
afterEach(() => server?.stop())

// Address and model must both fit: gpt-6-luna uses the protocol at api.openai.com but not at the
// relay, and gpt-5.4 doesn't use it even at api.openai.com.
it.each([
  ['https://api.openai.com/v1', 'gpt-5.6-sol', true],
  ['https://api.openai.com/v1', 'gpt-6-luna', true],
  ['https://api.openai.com/v1', 'gpt-5.4', false],
  ['https://relay.example.cn/v1', 'gpt-6-luna', false],
])('at %s, the model %s uses this protocol: %s', (baseUrl, model, isUsed) => {
  const client = createClient({ provider: 'openai', baseUrl, model, apiKey: 'key' })
  expect(client instanceof ResponsesProvider).toBe(isUsed)
})

it('sends tools as such, and returns the encrypted reasoning in its place', async () => {
  const reasoning = { type: 'reasoning', id: 'rs_1', summary: [], encrypted_content: 'encrypted' }
  // Shared by the streamed event and the expected input. It has the wire name plugin_x, while the
  // caller offers and gets back plugin:x.
  const call = { type: 'function_call', call_id: 'a', name: 'plugin_x' }
  server = await startTestServer(
    events([
      { type: 'response.output_item.done', output_index: 0, item: reasoning },
      { type: 'response.output_text.delta', output_index: 1, delta: '我来看看' },
      { type: 'response.output_item.added', output_index: 2, item: { ...call, arguments: '' } },
      { type: 'response.function_call_arguments.delta', output_index: 2, delta: '{"path":' },
      { type: 'response.function_call_arguments.delta', output_index: 2, delta: '"."}' },
      {
        type: 'response.completed',
        response: {
          model: 'gpt-6',
          usage: { input_tokens: 10, output_tokens: 5, input_tokens_details: { cached_tokens: 7 } },
        },
      },
    ]),
  )
  const client = new ResponsesProvider({
    ...{ apiKey: 'key', baseUrl: `${server.url}/v1`, model: 'gpt-6', maxRetries: 0, timeoutMs: 2000 },
    visionTransport: 'content-array',
  })
  const first: LLMMessage = { role: 'user', content: '看看' }
  const tools = [{ name: 'plugin:x', description: '', input_schema: { type: 'object' } }]
  const { content, toolCalls, thinking, ...answer } = await client.chat([first], { tools })
  // The two argument deltas at output_index 2 are joined, and the wire name is translated back.
  expect(toolCalls).toMatchObject([{ id: 'a', function: { name: 'plugin:x', arguments: '{"path":"."}' } }])
  expect(answer).toMatchObject({
    tokenUsage: { prompt: 10, completion: 5, cacheRead: 7 },
    modelName: 'gpt-6',
  })
  await client.chat([
    first,
    { role: 'assistant', content, tool_calls: toolCalls, thinking },
    { role: 'tool', tool_call_id: 'a', content: '空' },
  ])
  // The default lets the path assertion fail, instead of the destructuring, if no request has
  // arrived.
  const [{ path, body } = { path: '', body: {} }, next] = server.asked
  expect(path).toBe('/v1/responses')
  expect(body).toMatchObject({ store: false, tools: [{ type: 'function', name: 'plugin_x' }] })
  // The items must keep the order of output_index: reasoning 0, text 1, call 2, and then the
  // tool's result.
  expect(next?.body.input).toEqual([
    first,
    reasoning,
    { role: 'assistant', content: '我来看看' },
    { ...call, arguments: '{"path":"."}' },
    { type: 'function_call_output', call_id: 'a', output: '空' },
  ])
})

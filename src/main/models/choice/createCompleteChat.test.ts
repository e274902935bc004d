/*
 * Tests two clients in a row: the agent's client calls the cloud service inside the program, whose
 * own client calls a scripted model server. `server.asked` shows what arrived at the far end. Each
 * test must start `server` before it calls `hostedClient`, which stores the server's address as
 * the user's connection.
 */
import { afterEach, expect, it } from 'vitest'
import { setCloudToken } from '../../cloud/client/cloudClient'
import { TestCloud } from '../../cloud/local/testCloud'
import { events, lastChunk, refusal, startTestServer, textChunk } from '../request/testServer'
import type { LLMMessage } from '../request/types'
import { modelRegistry } from './modelRegistry'

let cloud: TestCloud
let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(async () => {
  // The token is set outside the test's own variables, so it would otherwise still be there for
  // the next test.
  setCloudToken(null)
  await cloud.stop()
  await server.stop()
})

/** Creates the agent's client. It calls the service inside the program, which calls the user's model. */
async function hostedClient() {
  cloud = await TestCloud.start()
  setCloudToken(await cloud.register('asker'))
  const connection = { baseUrl: server.url, apiKey: 'user-key', model: 'own' }
  await cloud.secrets.set('hosted_model', JSON.stringify(connection))
  return modelRegistry.createProvider({ provider: 'deepseek', model: 'deepseek-chat' })
}

const ask: LLMMessage[] = [{ role: 'user', content: '列出文件' }]

it('preserves tool calls in both directions', async () => {
  // The arguments arrive in two pieces, `{"path":` and `"."}`, which belong together because both
  // have index 0. The expected call holds the joined `{"path":"."}`.
  const call = { index: 0, id: 'a', function: { name: 'file-list', arguments: '{"path":' } }
  server = await startTestServer(
    events([
      { choices: [{ delta: { reasoning_content: '先看' } }] },
      textChunk('我来看看'),
      { choices: [{ delta: { tool_calls: [{ ...call, extra_content: { signature: 's' } }] } }] },
      { choices: [{ delta: { tool_calls: [{ index: 0, function: { arguments: '"."}' } }] } }] },
      {
        choices: [{ delta: {}, finish_reason: 'tool_calls' }],
        usage: { prompt_tokens: 9, total_tokens: 12 },
      },
    ]),
  )
  const client = await hostedClient()
  const tools = [{ name: 'file-list', description: '', input_schema: { type: 'object' } }]
  const { toolCalls, thinking, ...answer } = await client.chat(ask, { tools })
  expect(answer).toMatchObject({
    content: '我来看看',
    reasoningContent: '先看',
    finishReason: 'tool_calls',
    tokenUsage: { prompt: 9, total: 12 },
  })
  expect(toolCalls).toMatchObject([{ id: 'a', function: { name: 'file-list', arguments: '{"path":"."}' } }])
  // Sends the answer back as history. The reasoning and the `signature` must reach the model
  // again, although they passed through two clients. The history holds no result for the call, yet
  // the model must receive a `tool` message after it, so one is added on the way.
  await client.chat([...ask, { role: 'assistant', content: '', tool_calls: toolCalls, thinking }], { tools })
  expect(server.asked[1]?.body.messages).toMatchObject([
    { role: 'user' },
    { reasoning_content: '先看', tool_calls: [{ id: 'a', extra_content: { signature: 's' } }] },
    { role: 'tool' },
  ])
})

it('only one of the two clients waits before a request is repeated', async () => {
  const busy = refusal(429, 'slow down', { 'retry-after': '1' })
  server = await startTestServer(busy, events([textChunk('好'), lastChunk]))
  const waits: number[] = []
  const client = await hostedClient()
  await client.chat(ask, { onRetryWait: ({ secondsLeft }) => waits.push(secondsLeft) })
  // The agent's client counts down the one second from `retry-after`. If the inner client repeated
  // the request itself, it would hide the refusal and this list would stay empty.
  expect(waits).toEqual([1, 0])
  expect(server.asked).toHaveLength(2)
})

it('reports that a model without tool calls writes them into its answer', async () => {
  const call = '```json\n{"tool_calls": [{"function": {"name": "file-list", "arguments": {}}}]}\n```'
  // The refusal is the first reply, so the answer comes from a second request. Its text must come
  // back unchanged, with `hasToolsInText` as the sign that a call is written in it.
  const noTools = refusal(400, '{"error":"gemma does not support tools"}')
  server = await startTestServer(noTools, events([textChunk(call), lastChunk]))
  const tools = [{ name: 'file-list', description: '', input_schema: { type: 'object' } }]
  const client = await hostedClient()
  expect(await client.chat(ask, { tools })).toMatchObject({ content: call, hasToolsInText: true })
})

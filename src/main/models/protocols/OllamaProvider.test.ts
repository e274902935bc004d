/*
 * Runs the Ollama client against a local test server that hands out prepared answers in order and
 * records what it was asked. Unless the user has set a context length, a client's first request
 * goes to /api/show, and only then comes the chat, so the first answer is usually a description of
 * the model. The tests check the conversion in both directions, and which num_ctx results from the
 * length of the conversation, the model's maximum and the user's limit.
 */
import { afterEach, expect, it } from 'vitest'
import { OllamaProvider } from './OllamaProvider'
import { imageProblem } from '../request/imageProblem'
import { explainModelFailure } from '../request/ModelError'
import type { ModelFacts } from '../../../shared/models/models'
import { refusal, startTestServer } from '../request/testServer'

/**
 * Each test must set this before it calls client(), which reads the server's address.
 */
let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

/**
 * The address ends in /v1, as for other protocols, although the requests are expected under /api.
 */
const client = (facts?: ModelFacts) =>
  new OllamaProvider({
    facts,
    apiKey: '',
    baseUrl: `${server.url}/v1`,
    model: 'qwen3',
    maxRetries: 0,
    timeoutMs: 2000,
    visionTransport: 'content-array',
  })
/**
 * Only the ending of the key counts, so the prefix can be the name of any model family.
 */
const modelOf = (contextLength: number) =>
  refusal(200, JSON.stringify({ model_info: { 'qwen3.context_length': contextLength } }))

it('talks to a local server', async () => {
  server = await startTestServer(modelOf(40_960), (response) => {
    // The answer comes as one JSON object per line. The call has no id, and its arguments are an
    // object instead of text.
    const lines = [
      { message: { role: 'assistant', content: '', thinking: '想' } },
      { message: { content: '好' } },
      {
        message: { content: '', tool_calls: [{ function: { name: 'file-list', arguments: { path: '.' } } }] },
      },
      { message: { content: '' }, done: true, done_reason: 'stop', prompt_eval_count: 9, eval_count: 3 },
    ]
    response.end(lines.map((line) => JSON.stringify(line)).join('\n'))
  })
  const image = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AAAA' } }
  const result = await client().chat([
    { role: 'user', content: [{ type: 'text', text: '长'.repeat(20_000) }, image] },
    {
      role: 'assistant',
      content: '',
      tool_calls: [{ id: 'a', type: 'function', function: { name: 'file-read', arguments: '{"path":"a"}' } }],
    },
    { role: 'tool', tool_call_id: 'a', content: '内容' },
  ])
  expect(result).toMatchObject({
    content: '好',
    reasoningContent: '想',
    toolCalls: [{ function: { name: 'file-list', arguments: '{"path":"."}' } }],
    tokenUsage: { prompt: 9, completion: 3, total: 12 },
  })
  // Request 0 was the question to /api/show.
  const { path, headers, body } = server.asked[1] ?? {}
  expect(path).toBe('/api/chat')
  expect(headers?.authorization).toBeUndefined()
  // The model's 40_960 is higher, so it doesn't cap the length that was chosen for the
  // conversation.
  expect(body?.options).toEqual({ num_ctx: 32_768 })
  // The data URL is reduced to its base64 part, and the argument text becomes an object. The
  // tool's name is found through the call with the id "a", because the result itself contains only
  // that id.
  expect(body?.messages).toMatchObject([
    { images: ['AAAA'] },
    { tool_calls: [{ function: { arguments: { path: 'a' } } }] },
    { role: 'tool', tool_name: 'file-read', content: '内容' },
  ])
})

it('learns from the server that a model can’t see, and remembers it when the models are listed again', async () => {
  // A list of capabilities without "vision" means that the model can't see, while no list at all
  // would leave the question open.
  const shown = { model_info: { 'qwen3.context_length': 40_960 }, capabilities: ['completion', 'tools'] }
  const end = refusal(200, JSON.stringify({ message: { content: '好' }, done: true }))
  const list = refusal(200, JSON.stringify({ models: [{ name: 'qwen3' }] }))
  server = await startTestServer(refusal(200, JSON.stringify(shown)), end, list)
  const model = client()
  // Nothing is known before the first chat, so images are not ruled out yet.
  expect(imageProblem(model.config)).toBeUndefined()
  await model.chat([{ role: 'user', content: '你好' }])
  // The list says nothing about vision, so it must not erase what /api/show has said.
  await model.listModels(AbortSignal.timeout(2000))
  expect(imageProblem(model.config)).toContain('看不了图片')
})

it('requests no more context than the model supports, and sends nothing that would be truncated', async () => {
  const end = refusal(200, JSON.stringify({ message: { content: '好' }, done: true }))
  server = await startTestServer(modelOf(10_000), end)
  const model = client()
  const ask = (length: number) => model.chat([{ role: 'user', content: '长'.repeat(length) }])
  await ask(9_000)
  // The text fits, but the model's maximum caps the requested length at 10_000.
  expect(server.asked[1]?.body.options).toEqual({ num_ctx: 10_000 })
  const error = await ask(11_000).catch((thrown: unknown) => thrown)
  expect(explainModelFailure(error)).toContain('内容太长')
  // The second question fails before it is sent. The known length isn't requested again either,
  // since both questions use the same client.
  expect(server.asked.map(({ path }) => path)).toEqual(['/api/show', '/api/chat'])
})

it('keeps the context length for a short question after a long task, because a change reloads the model', async () => {
  const end = refusal(200, JSON.stringify({ message: { content: '好' }, done: true }))
  // Two clients are created, and each asks for the model's length before its chat, hence four
  // answers.
  server = await startTestServer(modelOf(40_960), end, modelOf(40_960), end)
  await client().chat([{ role: 'user', content: '长'.repeat(20_000) }])
  await client().chat([{ role: 'user', content: '短' }])
  const chats = server.asked.filter(({ path }) => path === '/api/chat')
  // The second client is new, so the length must be kept outside of the client.
  expect(chats.map(({ body }) => body.options)).toEqual([{ num_ctx: 32_768 }, { num_ctx: 32_768 }])
})

it('requests no more context than the user allows, because it needs memory', async () => {
  const end = refusal(200, JSON.stringify({ message: { content: '好' }, done: true }))
  // A single answer is enough, because a length from the user makes the request to /api/show
  // unnecessary.
  server = await startTestServer(end)
  await client({ contextLength: 6000 }).chat([{ role: 'user', content: '短' }])
  expect(server.asked.map(({ path, body }) => [path, body.options])).toEqual([
    ['/api/chat', { num_ctx: 6000 }],
  ])
})

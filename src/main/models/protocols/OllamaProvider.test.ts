import { afterEach, expect, it } from 'vitest'
import { OllamaProvider } from './OllamaProvider'
import { startTestServer } from '../request/testServer'

let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

it('speaks with a local server', async () => {
  server = await startTestServer((response) => {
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
  const client = new OllamaProvider({
    apiKey: '',
    baseUrl: server.url,
    model: 'qwen3',
    maxRetries: 0,
    timeoutMs: 2000,
    visionTransport: 'content-array',
  })
  const image = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AAAA' } }
  const result = await client.chat([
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
  const { path, headers, body } = server.asked[0] ?? {}
  expect(path).toBe('/api/chat')
  expect(headers?.authorization).toBeUndefined()
  expect(body?.options).toEqual({ num_ctx: 32_768 })
  expect(body?.messages).toMatchObject([
    { images: ['AAAA'] },
    { tool_calls: [{ function: { arguments: { path: 'a' } } }] },
    { role: 'tool', tool_name: 'file-read', content: '内容' },
  ])
})

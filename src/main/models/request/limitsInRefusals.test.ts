import { afterEach, expect, it } from 'vitest'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { ModelError } from './ModelError'
import { events, lastChunk, refusal, startTestServer, textChunk } from './testServer'
import { toolLimitIn } from './limitsInRefusals'

let server: Awaited<ReturnType<typeof startTestServer>> | undefined
afterEach(() => server?.stop())

const tools = (count: number, of?: string) =>
  Array.from({ length: count }, (_, at) => ({
    name: `${of ?? 'own'}-${at}`,
    description: '',
    input_schema: {},
    ...(of && { server: of }),
  }))
const tooMany =
  "Invalid 'tools': array too long. Expected an array with maximum length 128, but got an array with length 160 instead."

it('leaves out whole servers after a service has refused so many tools, and says so', async () => {
  const answer = events([textChunk('好'), lastChunk])
  server = await startTestServer(
    refusal(400, JSON.stringify({ error: { message: tooMany } })),
    answer,
    answer,
  )
  const config = { apiKey: '', baseUrl: `${server.url}/v1`, model: 'any', maxRetries: 0, timeoutMs: 2000 }
  const missing: string[][] = []
  const ask = () =>
    new OpenAIProvider({ ...config, visionTransport: 'content-array' }).chat(
      [
        { role: 'system', content: '规则' },
        { role: 'user', content: '你好' },
      ],
      {
        tools: [...tools(50, 'browser'), ...tools(60), ...tools(40, 'notes'), ...tools(10, 'files')],
        onMissingServers: (servers) => missing.push(servers),
      },
    )
  await ask()
  await ask() // another client of the same service knows the limit
  const [, repeated, next] = server.asked.map(
    ({ body }) => body as { tools: unknown[]; messages: { content: string }[] },
  )
  expect(server.asked).toHaveLength(3)
  expect(repeated?.tools).toHaveLength(120)
  expect(repeated?.messages[0]?.content).toMatch(/^规则[^]*notes/)
  expect(next).toEqual(repeated)
  expect(missing).toEqual([['notes'], ['notes']])
})

it.each([
  [tooMany, 160, 128],
  ['tools 数量超过上限，最多 64 个', 139, 64],
  ['Too many tools', 139, 128],
  ['Too many tools', 90, undefined],
  ['This model does not support tools', 139, undefined],
  ['The request exceeds the limit of 100 tokens', 139, undefined],
])('reads from "%s" that a service that got %i tools takes %s', (detail, sent, limit) => {
  expect(toolLimitIn(new ModelError('refused', detail, { status: 400, detail }), sent)).toBe(limit)
})

it.each([
  ['max_tokens: 128000 > 64000, which is the maximum allowed number of output tokens for any-4', 64_000],
  ['Invalid max_tokens value, the valid range of max_tokens is [1, 8192]', 8192],
  ["Unsupported parameter: 'max_tokens'", undefined],
])('learns the longest answer from "%s"', async (message, limit) => {
  const answer = events([textChunk('好'), lastChunk])
  server = await startTestServer(refusal(400, JSON.stringify({ error: { message } })), answer)
  const config = { apiKey: '', baseUrl: `${server.url}/v1`, maxRetries: 0, timeoutMs: 2000 }
  const facts = { answerLimit: 128_000 }
  const client = new OpenAIProvider({ ...config, model: 'any', facts, visionTransport: 'content-array' })
  await client.chat([{ role: 'user', content: '你好' }])
  expect(server.asked.map(({ body }) => body.max_tokens)).toEqual([128_000, limit])
})

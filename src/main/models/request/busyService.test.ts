import { afterEach, expect, it, vi } from 'vitest'
import { modelRegistry } from '../choice/modelRegistry'
import { events, lastChunk, refusal, startTestServer, textChunk } from './testServer'

let waited = 0
vi.mock('node:timers/promises', () => ({
  setTimeout: async (milliseconds: number) => void (waited += milliseconds),
}))

let server: Awaited<ReturnType<typeof startTestServer>>
afterEach(() => server.stop())

it.each([
  ['no delay', 'Rate limit reached'],
  ['a delay that is too short', 'organization max RPM: 3, please try again in 1s'],
])('a limit of requests a minute is waited for if the service names %s', async (_, message) => {
  waited = 0
  const busy = refusal(429, JSON.stringify({ error: { message, type: 'rate_limit_reached_error' } }))
  const answer = events([textChunk('好'), lastChunk])
  server = await startTestServer((response) => (waited < 60_000 ? busy : answer)(response))
  const client = modelRegistry.createProvider({
    provider: 'custom',
    baseUrl: `${server.url}/v1`,
    model: 'any',
  })
  expect((await client.chat([{ role: 'user', content: '你好' }])).content).toBe('好')
  expect(server.asked).toHaveLength(5)
})

/*
 * Checks which client the registry builds for a choice, which key and address that client gets,
 * and what the hosted route sends. The environment, `serverConfig` and the cloud token are shared
 * by all tests here, so the hooks set or clear them around each one. Tests that send requests
 * start a local server with scripted answers and read what it received from `server.asked`.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { serverConfig } from '../../../shared/serverConfig'
import { setCloudToken } from '../../cloud/client/cloudClient'
import { maskKeys } from '../../base/program/maskSecrets'
import type { SecretStore } from '../../storage/secrets/secretStore'
import { detectConnections } from './detectConnections'
import { hideStoredKeys } from './hideStoredKeys'
import { modelRegistry } from './modelRegistry'
import { events, lastChunk, refusal, startTestServer, textChunk } from '../request/testServer'

let server: Awaited<ReturnType<typeof startTestServer>>
beforeEach(() => {
  // Replaces values from the developer's own shell, which could otherwise supply a key that a test
  // expects to be missing.
  vi.stubEnv('OPENAI_API_KEY', '')
  vi.stubEnv('OPENAI_BASE_URL', '')
  serverConfig.SERVER_URL = 'http://127.0.0.1:4999'
})
afterEach(async () => {
  vi.unstubAllEnvs()
  setCloudToken(null)
  await server?.stop()
})

// Each row holds provider, model and address, then the expected client and model. The third row
// goes to the hosted client because its address equals `SERVER_URL`. In the last three, the
// address decides the client although the provider says `openai`.
it.each([
  ['openai', 'deepseek-chat', '', 'Hosted', 'deepseek-chat'],
  ['glm', 'GLM-4.7-Flash', '', 'Hosted', 'GLM-4.7-Flash'],
  ['custom', 'any', 'http://127.0.0.1:4999', 'Hosted', 'any'],
  ['ollama', 'deepseek-r1:8b', '', 'Ollama', 'deepseek-r1:8b'],
  ['custom', 'any', 'http://127.0.0.1:1234/v1', 'OpenAI', 'any'],
  ['auto', 'auto', '', 'auto', 'deepseek-chat'],
  ['openai', 'claude-sonnet-4-5', 'https://api.anthropic.com/v1', 'Anthropic', 'claude-sonnet-4-5'],
  ['openai', 'deepseek-chat', 'https://api.deepseek.com/anthropic', 'Anthropic', 'deepseek-chat'],
  ['openai', 'qwen3', 'http://127.0.0.1:11434/v1', 'Ollama', 'qwen3'],
])('creates the client for %s with %s at "%s": %s', (provider, model, baseUrl, name, served) => {
  // An empty address also gives an empty key. That is what sends `openai` with `deepseek-chat` to
  // the hosted client, while `ollama` needs no key and keeps its own.
  const client = modelRegistry.createProvider({ provider, model, baseUrl, apiKey: baseUrl && 'k' })
  expect([client.name, client.config.model]).toEqual([name, served])
})

it('sends the full name of a Claude model', () => {
  const client = modelRegistry.createProvider({ provider: 'claude', model: 'claude-3.5-sonnet', apiKey: 'k' })
  expect(client.config).toMatchObject({
    model: 'claude-3-5-sonnet-20241022',
    baseUrl: 'https://api.anthropic.com',
  })
})

it.each([
  [{ provider: 'openai', model: 'gpt-4o' }, 'OpenAI 的 API Key'],
  [{ provider: 'custom', model: 'any' }, '地址'],
  [{ provider: 'custom', model: 'any', baseUrl: 'sk-0123456789' }, '地址不完整'],
])('reports what is missing in %o', (choice, text) => {
  expect(() => modelRegistry.createProvider(choice)).toThrow(text)
})

it('uses the key from the environment only for its own service, and never returns it', async () => {
  server = await startTestServer(refusal(200, '{"data":[{"id":"small"},{"id":"text-embedding-3"}]}'))
  vi.stubEnv('OPENAI_API_KEY', 'environment-key')
  vi.stubEnv('OPENAI_BASE_URL', `${server.url}/v1`)
  const found = (await detectConnections()).find(({ provider }) => provider === 'openai')
  // `toEqual` fails on an extra field with a value, so a key in the result would break the test.
  expect(found).toEqual({
    provider: 'openai',
    label: expect.any(String) as string,
    baseUrl: `${server.url}/v1`,
    models: ['small'],
    hasKey: true,
  })
  const keyAt = (baseUrl: string) =>
    modelRegistry.createProvider({ provider: 'custom', model: 'small', baseUrl }).config.apiKey
  // Same key variable, two addresses: only the one from `OPENAI_BASE_URL` gets the key. The other
  // port gets an empty key and no error, since a key is demanded only for a known service that
  // needs one.
  expect(keyAt(`${server.url}/v1`)).toBe('environment-key')
  expect(keyAt('http://127.0.0.1:1234/v1')).toBe('')
})

it('masks the keys of all connections, whether they are in use or not', async () => {
  const texts = {
    ai_api_key: '{"https://api.openai.com":"openai-key"}',
    hosted_model: '{"baseUrl":"https://other.test","apiKey":"other-key"}',
  }
  await hideStoredKeys({ all: async () => texts } as unknown as SecretStore)
  expect(maskKeys('A=openai-key B=other-key')).toBe('A=*** B=***')
})

it('tries the hosted models in turn, and keeps using the one that answers', async () => {
  server = await startTestServer(refusal(402, 'Insufficient Balance'), events([textChunk('好'), lastChunk]))
  serverConfig.SERVER_URL = server.url
  setCloudToken('device-token')
  const client = modelRegistry.createProvider({ provider: 'auto', model: 'auto' })
  const ask = [{ role: 'user' as const, content: '你好' }]
  expect((await client.chat(ask)).content).toBe('好')
  await client.chat(ask)
  // Three requests for two chats: the first chat is refused by `deepseek` and moves on to `glm`,
  // the second starts at `glm` directly.
  expect(server.asked.map(({ path }) => path.split('/')[2])).toEqual(['deepseek', 'glm', 'glm'])
  expect(server.asked[0]?.headers.authorization).toBe('Bearer device-token')
})

it('sends images to a hosted model as attachments', async () => {
  server = await startTestServer(events([textChunk('好'), lastChunk]))
  serverConfig.SERVER_URL = server.url
  const url = 'data:image/png;base64,AAAA'
  const blocks = [
    { type: 'text' as const, text: '看图' },
    { type: 'image_url' as const, image_url: { url } },
  ]
  const client = modelRegistry.createProvider({ provider: 'deepseek', model: 'deepseek-chat' })
  // The text comes from the blocks, as `content` is empty. The image leaves the message and
  // travels in `files`, with its data URL unchanged.
  await client.chat([{ role: 'user', content: '', contentBlocks: blocks }])
  expect(server.asked[0]?.body).toMatchObject({
    messages: [{ role: 'user', content: '看图' }],
    files: [{ name: 'image-1.png', base64: url }],
  })
})

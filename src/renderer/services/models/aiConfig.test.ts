/*
 * Tests how the settings of the model service are stored: which key belongs to which service, what
 * happens while the keys can't be read, which model is shared with the cloud service, and whose
 * system prompt is used. Each test sets up a page with given protected and plain values, loads the
 * services and then checks what they return or have stored.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { createTestPage, loadServices, SERVER } from '../testPage'

afterEach(() => vi.unstubAllGlobals())

const openai = { endpoint: 'https://api.openai.com/v1', apiKey: 'sk-openai', model: 'gpt-4o' }
/**
 * Builds the stored form of the keys: one JSON object from origin to key. The order of the entries
 * matters where the text is compared.
 */
const keys = (...entries: [string, string][]) => JSON.stringify(Object.fromEntries(entries))

describe('the key of a model service', () => {
  it('is never used for another service', async () => {
    createTestPage()
    const { ai } = await loadServices()
    ai.saveAiConfig(openai)

    expect(ai.getAiConfig()).toEqual(openai)
    // Keys are found by exact origin. This address merely begins with the same text, and the next
    // one differs in its scheme, so neither gets the key.
    expect(ai.apiKeyFor('https://api.openai.com.evil.test/v1')).toBe('')
    expect(ai.apiKeyFor('http://api.openai.com/v1')).toBe('')
    // Saving an empty key for another service must leave the first service's key in place.
    ai.saveAiConfig({ ...openai, endpoint: 'https://other.test/v1', apiKey: '' })
    expect(ai.getAiConfig().apiKey).toBe('')
    expect(ai.apiKeyFor(openai.endpoint)).toBe('sk-openai')
  })

  it('is kept when the model changes before the keys have been read', async () => {
    const stored = keys(['https://api.openai.com', 'sk-openai'])
    const page = createTestPage({ ai_api_key: stored }, { ai_endpoint: openai.endpoint })
    page.hostApi.protectedStorage.getAll.mockRejectedValue(new Error('locked'))
    const { ai } = await loadServices()

    // The key looks empty only because it couldn't be read. Saving this configuration again must
    // not be taken as a wish to delete the key, nor may a new key for another service overwrite
    // the unread ones.
    const unread = ai.getAiConfig()
    expect(unread.apiKey).toBe('')
    ai.saveAiConfig({ ...unread, model: 'gpt-4o' })
    ai.connectHostedModel({ ...unread, model: 'gpt-4o' })
    ai.saveAiConfig({ ...unread, endpoint: 'https://other.test', apiKey: 'sk-other' })
    // Gives a mistaken late write time to show up before the stored value is compared.
    await new Promise((resolve) => setTimeout(resolve, 5))
    expect(Object.fromEntries(page.secrets)).toEqual({ ai_api_key: stored })
  })

  it('is deleted when the user clears the field', async () => {
    const page = createTestPage({
      ai_api_key: keys(['https://api.openai.com', 'a'], ['https://other.test', 'b']),
    })
    const { ai } = await loadServices()
    // An empty key that differs from the stored one deletes the entry of this origin only.
    ai.saveAiConfig({ ...openai, apiKey: '' })
    expect(page.secrets.get('ai_api_key')).toBe(keys(['https://other.test', 'b']))
  })

  it('is moved to protected storage, for the service that it was used with', async () => {
    const page = createTestPage({}, { ai_api_key: 'sk-plain', ai_endpoint: openai.endpoint })
    const { ai } = await loadServices()
    // The old key has no origin of its own, so it must be assigned to the endpoint in use before
    // this call replaces that endpoint.
    ai.saveAiConfig({ endpoint: 'https://other.test', apiKey: '', model: 'm' })
    // Protected storage is written asynchronously, so the value may appear a little later.
    await vi.waitFor(() =>
      expect(page.secrets.get('ai_api_key')).toBe(keys(['https://api.openai.com', 'sk-plain'])),
    )
    expect(ai.getAiConfig().apiKey).toBe('')
  })
})

it('uses the cloud service and its default model without settings', async () => {
  createTestPage()
  const { ai, settings } = await loadServices()
  expect(ai.getAiConfig()).toEqual({ endpoint: SERVER, apiKey: '', model: 'deepseek-chat' })
  ai.saveAiConfig({ endpoint: SERVER, apiKey: '', model: '' })
  // The address isn't stored, so that a later change of the service's address takes effect.
  expect(settings.getSetting('ai_endpoint')).toBe('')
})

// In the first case the slash at the end is removed before the model is shared. The other two
// store nothing: the service can't forward to itself, and an address without a scheme has no
// origin.
it.each([
  ['a connected model', { ...openai, endpoint: 'https://api.openai.com/v1/' }, true],
  ['the cloud service itself', { ...openai, endpoint: SERVER }, false],
  ['no web address', { ...openai, endpoint: 'api.openai.com' }, false],
])('shares a model with the cloud service only if it can use it: %s', async (_, config, isShared) => {
  const page = createTestPage()
  const { ai } = await loadServices()
  ai.connectHostedModel(config)
  const shared = { baseUrl: 'https://api.openai.com/v1', apiKey: 'sk-openai', model: 'gpt-4o' }
  expect(page.secrets.get('hosted_model')).toBe(isShared ? JSON.stringify(shared) : undefined)
})

it.each([
  ['https://api.test/v1', false],
  ['http://api.test/v1', true],
  ['http://127.0.0.1.evil.test', true],
  ['http://127.0.0.1:11434/v1', false],
  ['http://localhost:8080', false],
  ['http://[::1]:8080', false],
  ['api.test', false],
])('detects whether a key would be sent unencrypted to %s', async (endpoint, isExposed) => {
  createTestPage()
  expect((await loadServices()).ai.isKeyExposed(endpoint)).toBe(isExposed)
})

it('keeps a system prompt for each user, and gives that of an earlier version to the first one', async () => {
  const session = (id: string) =>
    JSON.stringify({ token: 't', user: { id }, createdAt: 0, expiresAt: Date.now() + 1e6 })
  const page = createTestPage({ auth_session: session('ann') }, { ai_system_prompt: '我是安妮' })
  const { ai } = await loadServices()
  // Reading the prompt moves the shared one to Ann and deletes the shared setting, so Bob finds
  // only the default, which is returned as undefined.
  expect(ai.ownSystemPrompt()).toBe('我是安妮')
  page.changeElsewhere('auth_session', session('bob'))
  expect(ai.ownSystemPrompt()).toBeUndefined()
  ai.setSystemPrompt('我是鲍勃')
  page.changeElsewhere('auth_session', session('ann'))
  // Bob's prompt is stored under his own key and hasn't replaced Ann's.
  expect(ai.ownSystemPrompt()).toBe('我是安妮')
})

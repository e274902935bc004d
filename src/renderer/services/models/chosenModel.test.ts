/*
 * Checks how a model gets selected and which address, key and facts it ends up with. Two sources
 * compete: the connection saved through saveAiConfig, and custom entries, which take precedence
 * while one is chosen. Fresh storage and a fresh host are set up before each test, and openPage
 * then loads the modules against them, so calling it twice in one test plays a restart on the same
 * stored data. The last two tests follow the same state into the list that menuModels builds.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { builtInModels } from '../../../shared/models/modelMenu'
import { createTestPage, loadServices } from '../testPage'
import { createTestStorage } from '../../storage/testStorage'

const deepseek = {
  endpoint: 'https://api.deepseek.com/v1',
  apiKey: 'sk-deepseek',
  model: 'deepseek-chat',
  provider: 'openai',
}
/**
 * The input limit "128K" is read as 128 × 1000 = 128,000 tokens, while "default" matches no number
 * and leaves the answer limit undefined.
 */
const entry = {
  name: '家里的模型',
  model: 'qwen3',
  apiUrl: 'home.test',
  toolsEnabled: true,
  imageInput: false,
  reasoning: false,
  maxInputTokens: '128K',
  maxOutputTokens: 'default',
}

let page: ReturnType<typeof createTestPage>
let storage: ReturnType<typeof createTestStorage>
beforeEach(() => {
  page = createTestPage()
  storage = createTestStorage()
  // listServiceModels stores names only from a successful answer, so with this one the menu gets
  // no listed names.
  const findService = async () => ({ success: false, error: '没有回答' })
  vi.stubGlobal('hostApi', { ...page.hostApi, models: { findService } })
})
afterEach(() => vi.unstubAllGlobals())

/** Loads the modules again, as after a restart. */
async function openPage() {
  // These modules are imported dynamically because static imports would be evaluated before
  // beforeEach has installed the host, which serverApi reads while it loads.
  const { ai, settings } = await loadServices()
  await settings.hydrateSettings()
  return {
    ...ai,
    ...(await import('./chosenModel')),
    ...(await import('./customModels')),
  }
}

const model = (id: string) => builtInModels.find((each) => each.id === id)!

it('connects to a model of the menu through its own service and key', async () => {
  const { saveAiConfig, chooseModel, chosenModel, saveApiKey } = await openPage()
  saveAiConfig(deepseek)
  chooseModel(model('deepseek-reasoner'))
  expect(chosenModel()).toMatchObject({
    baseUrl: deepseek.endpoint,
    apiKey: 'sk-deepseek',
    model: 'deepseek-reasoner',
  })

  // No key is stored for this service yet, so connectionTo returns undefined. chooseModel then
  // only sends the event and the earlier selection stays.
  const requests: unknown[] = []
  window.addEventListener('model:connect', (event) => requests.push((event as CustomEvent).detail))
  chooseModel(model('claude-3.5-sonnet'))
  expect(chosenModel()?.model).toBe('deepseek-reasoner')
  expect(requests).toMatchObject([{ address: 'https://api.anthropic.com', model: 'claude-3.5-sonnet' }])

  saveApiKey('https://api.anthropic.com', 'sk-claude')
  chooseModel(model('claude-3.5-sonnet'))
  expect(chosenModel()).toEqual({
    provider: 'anthropic',
    baseUrl: 'https://api.anthropic.com',
    apiKey: 'sk-claude',
    model: 'claude-3.5-sonnet',
  })
})

it('uses a custom model’s entry, also after a restart, until another model is chosen', async () => {
  const before = await openPage()
  before.saveAiConfig(deepseek)
  await before.addCustomModel(entry, 'sk-one')
  // Both entries have the same model name, so only id and address tell them apart. The ids differ
  // even within one millisecond, because createdAt is at least one more than that of the entries
  // before.
  await before.addCustomModel({ ...entry, apiUrl: 'office.test' }, 'sk-two')
  before.chooseCustomModel(before.customModels()[1]!)
  const stored = () => storage.read('quorvel_settings_db', 'settings', 'custom_models')
  await vi.waitFor(() => expect(stored()).toContain('office.test'))
  expect(stored()).not.toContain('sk-')

  const after = await openPage()
  const office = { model: 'qwen3', baseUrl: 'office.test', apiKey: 'sk-two' }
  expect(after.chosenModel()).toMatchObject({ ...office, facts: { contextLength: 128_000 } })
  // The setting with the chosen id outlives the entry. chosenModel sees an id without an entry and
  // returns null instead of falling back to the saved connection.
  await after.removeCustomModel(after.customModels()[1]!.id)
  expect(after.chosenModel()).toBeNull() // no other model is used without asking
  expect([...page.secrets.values()]).not.toContain('sk-two')
  after.chooseModel(model('deepseek-chat'))
  expect(after.chosenModel()?.baseUrl).toBe(deepseek.endpoint)
})

it('lists a model once, with what the user has set for it', async () => {
  const { saveAiConfig, addCustomModel, chosenModel } = await openPage()
  const { menuModels } = await import('./menuModels')
  await addCustomModel({ ...entry, apiUrl: 'https://home.test/v1' }, 'sk-one')
  saveAiConfig({ ...deepseek, endpoint: 'https://home.test/v1', apiKey: 'sk-two', model: 'qwen3' })
  // The name is connected, but a custom entry with the same origin has it too, so it isn't added
  // as a model of the service.
  expect(menuModels().filter(({ id }) => id === 'qwen3')).toEqual([])
  // The key comes from the connection that was saved last, the facts from the matching custom
  // entry.
  expect(chosenModel()).toMatchObject({ apiKey: 'sk-two', facts: { contextLength: 128_000 } })
})

it('adds the models of the connected service to the menu', async () => {
  const { saveAiConfig } = await openPage()
  const { listServiceModels, menuModels } = await import('./menuModels')
  const added = () => menuModels().flatMap(({ id, isFromService }) => (isFromService ? id : []))
  saveAiConfig({ ...deepseek, model: 'deepseek-v9' })
  expect(added()).toEqual(['deepseek-v9'])
  const models = ['deepseek-chat', 'deepseek-v8', 'deepseek-v9']
  const findService = async () => ({ success: true, data: { models } })
  vi.stubGlobal('hostApi', { ...page.hostApi, models: { findService } })
  await listServiceModels()
  // The connected model comes first, then the listed names in their order. "deepseek-chat" is
  // missing because it is built in.
  expect(added()).toEqual(['deepseek-v9', 'deepseek-v8'])
  const deepseekModels = menuModels().filter(({ provider }) => provider === 'deepseek')
  // Other built-in models of this provider, such as "deepseek-reasoner", disappear once a list
  // without them has arrived.
  expect(deepseekModels.map(({ id }) => id)).toEqual(['deepseek-chat', 'deepseek-v9', 'deepseek-v8'])
  // The listed names are stored with their endpoint, so they no longer count after a change of
  // service.
  saveAiConfig({ ...deepseek, endpoint: 'https://home.test/v1', model: 'qwen3' })
  expect(added()).toEqual(['qwen3'])
})

import { isSafeForSecrets } from '../../../shared/addresses'
import { defaultModel } from '../../../shared/models/modelMenu'
import { parseRecord } from '../../../shared/record'
import { getSetting, removeSetting, setSetting } from '../../storage/settingsDb'
import {
  getProtected,
  isProtectedStorageLocked,
  isProtectedStorageRead,
  protectedStorageRead,
  removeProtected,
  setProtected,
} from '../../storage/protectedStorage'
import { currentUserKey } from '../session/currentUserKey'
import { clearChosenCustomModel, customModels, removeCustomModel } from './customModels'
import { isVendorEndpoint, SERVER_URL } from '../serverApi'

const ENDPOINT = 'ai_endpoint'
const MODEL = 'ai_model'
const PROVIDER = 'ai_provider'
const SYSTEM_PROMPT = 'ai_system_prompt'
const API_KEY = 'ai_api_key'
const HOSTED_MODEL = 'hosted_model'

const DEFAULT_SYSTEM_PROMPT = '你是一个有用的 AI 助手，请用简洁清晰的中文回答用户的问题。'

/** The model service that is in use. */
export interface AiConfig {
  endpoint: string
  apiKey: string
  model: string
  /** The service's protocol, if it is known. */
  provider?: string
}

export function getAiConfig(): AiConfig {
  const endpoint = getSetting(ENDPOINT) || SERVER_URL
  const forwardedTo = isVendorEndpoint(endpoint) ? hostedModel() : undefined
  const chosen = getSetting(MODEL) || defaultModel
  return {
    endpoint,
    apiKey: apiKeyFor(endpoint),
    model: chosen === 'auto' ? chosen : (forwardedTo?.model ?? chosen),
    provider: getSetting(PROVIDER) || undefined,
  }
}

/** Uses this model service from now on, instead of one of the user's custom models. */
export function saveAiConfig({ endpoint, apiKey, model, provider = '' }: AiConfig): void {
  clearChosenCustomModel()
  migrateOldKey() // must run before the endpoint changes, because the old key belongs to it
  // An empty value stands for the cloud service, whose address may change between runs.
  setSetting(ENDPOINT, endpoint === SERVER_URL ? '' : endpoint)
  setSetting(MODEL, model)
  setSetting(PROVIDER, provider)
  saveApiKey(endpoint, apiKey)
}

/** Lets the cloud service inside the program use this model too. */
export function connectHostedModel({ endpoint, apiKey, model, provider }: AiConfig): void {
  if (isVendorEndpoint(endpoint) || !originOf(endpoint)) return
  if (!apiKey && !isProtectedStorageRead()) return
  const baseUrl = endpoint.replace(/\/+$/, '')
  void setProtected(HOSTED_MODEL, JSON.stringify({ baseUrl, apiKey, model: model || defaultModel, provider }))
}

/** Deletes the connections to all model services, and their keys. All accounts of this computer share them. */
export async function removeConnections(): Promise<void> {
  clearChosenCustomModel()
  for (const setting of [ENDPOINT, MODEL, PROVIDER, API_KEY]) removeSetting(setting)
  unstoredKeys.clear()
  await Promise.all([
    removeProtected(API_KEY),
    removeProtected(HOSTED_MODEL),
    ...customModels().map(({ id }) => removeCustomModel(id)),
  ])
}

/**
 * Returns the model that the cloud service inside the program forwards requests to: the last connected one.
 */
export function hostedModel(): { baseUrl: string; model: string; provider?: string } | undefined {
  const { baseUrl, model, provider } = isServiceInProgram()
    ? (parseRecord(getProtected(HOSTED_MODEL)) ?? {})
    : {}
  if (typeof baseUrl !== 'string' || typeof model !== 'string') return undefined
  return { baseUrl, model, ...(typeof provider === 'string' && { provider }) }
}

/**
 * Returns the last connected model service, even if requests go through the cloud service inside the program.
 */
export function connectedService(): AiConfig {
  const config = getAiConfig()
  const forwardedTo = isVendorEndpoint(config.endpoint) ? hostedModel() : undefined
  if (!forwardedTo) return config
  const { baseUrl: endpoint, model, provider } = forwardedTo
  return { endpoint, apiKey: apiKeyFor(endpoint), model, provider }
}

/** Returns whether no model is connected, or its connection can't be read. */
export const isHostedModelMissing = () =>
  isServiceInProgram() && (isProtectedStorageRead() || isProtectedStorageLocked()) && !hostedModel()

/** Returns whether the cloud service has a model. */
export const hasHostedModel = () =>
  SERVER_URL !== '' && (!isServiceInProgram() || hostedModel() !== undefined)

/** Returns whether the cloud service runs inside the program. */
export const isServiceInProgram = () => window.hostApi?.serverConfig.IS_BUILT_IN === true

/** Unlike the connection, the system prompt belongs to the signed-in user. */
const systemPromptKey = () => `${SYSTEM_PROMPT}:${currentUserKey()}`

export function getSystemPrompt(): string {
  const shared = getSetting(SYSTEM_PROMPT) // stored by an earlier version, and taken over by the first user
  if (shared) {
    setSystemPrompt(shared)
    removeSetting(SYSTEM_PROMPT)
  }
  return getSetting(systemPromptKey()) || DEFAULT_SYSTEM_PROMPT
}

/**
 * Returns the system prompt if the user has changed it. The default only repeats the program's own prompts.
 */
export const ownSystemPrompt = () =>
  getSystemPrompt() === DEFAULT_SYSTEM_PROMPT ? undefined : getSystemPrompt()

export const setSystemPrompt = (text: string) => setSetting(systemPromptKey(), text)

/** Keys that were entered before the stored ones could be read, by origin. */
const unstoredKeys = new Map<string, string>()

/** Returns the key that was entered for this service. Keys are never sent to another service. */
export function apiKeyFor(endpoint: string): string {
  migrateOldKey()
  const origin = originOf(endpoint)
  return unstoredKeys.get(origin) ?? storedKeys()[origin] ?? ''
}

/** Returns whether a key would be sent to this endpoint unencrypted. */
export function isKeyExposed(endpoint: string): boolean {
  return originOf(endpoint) !== '' && !isSafeForSecrets(endpoint)
}

/** Returns the origin of a web address; "" for anything else. */
export function originOf(endpoint: string): string {
  return /^https?:\/\//i.test(endpoint) && URL.canParse(endpoint) ? new URL(endpoint).origin : ''
}

export function saveApiKey(endpoint: string, apiKey: string): void {
  const origin = originOf(endpoint)
  const write = () => {
    unstoredKeys.delete(origin)
    const { [origin]: _replaced, ...others } = storedKeys()
    void setProtected(API_KEY, JSON.stringify(apiKey ? { ...others, [origin]: apiKey } : others))
  }
  if (!origin || apiKey === apiKeyFor(endpoint)) return
  if (isProtectedStorageRead()) return write()
  // Writing before the keys have been read would delete them.
  unstoredKeys.set(origin, apiKey)
  void protectedStorageRead.then(() => unstoredKeys.get(origin) === apiKey && write())
}

/** Returns the API keys by origin. */
const storedKeys = () => (parseRecord(getProtected(API_KEY)) ?? {}) as Record<string, string>

/** Moves the key of earlier versions, which stored only one, in plain storage. */
function migrateOldKey(): void {
  const key = getSetting(API_KEY)
  if (!key || !isProtectedStorageRead()) return
  const origin = originOf(getSetting(ENDPOINT) || SERVER_URL)
  if (getProtected(API_KEY) !== null) return removeSetting(API_KEY)
  void setProtected(API_KEY, JSON.stringify({ [origin]: key })).then(
    (isSafe) => isSafe && removeSetting(API_KEY),
  )
}

import { isLoopbackAddress, keepsSecrets } from '../../../shared/addresses'
import { defaultModel } from '../../../shared/models/modelMenu'
import { parseRecord } from '../../../shared/record'
import { getSetting, removeSetting, setSetting } from '../../storage/settingsDb'
import {
  getProtected,
  isProtectedStorageRead,
  readProtectedStorage,
  setProtected,
} from '../../storage/protectedStorage'
import { leaveCustomModel } from './customModels'
import { isVendorEndpoint, SERVER_URL } from '../serverApi'

const ENDPOINT = 'ai_endpoint'
const MODEL = 'ai_model'
const PROVIDER = 'ai_provider'
const SYSTEM_PROMPT = 'ai_system_prompt'
const API_KEY = 'ai_api_key'
const HOSTED_MODEL = 'hosted_model'

const DEFAULT_SYSTEM_PROMPT = '你是一个有用的 AI 助手，请用简洁清晰的中文回答用户的问题。'

/** The model service that answers the user. */
export interface AiConfig {
  endpoint: string
  apiKey: string
  model: string
  /** How the service is spoken to, as far as that is known. */
  provider?: string
}

export function getAiConfig(): AiConfig {
  const endpoint = getSetting(ENDPOINT) || SERVER_URL
  const passedOnTo = isVendorEndpoint(endpoint) ? hostedModel() : undefined
  const chosen = getSetting(MODEL) || defaultModel
  return {
    endpoint,
    apiKey: apiKeyFor(endpoint),
    model: chosen === 'auto' ? chosen : (passedOnTo?.model ?? chosen),
    provider: getSetting(PROVIDER) || undefined,
  }
}

/** From now on this one answers, and none of the user's own entries. */
export function saveAiConfig({ endpoint, apiKey, model, provider = '' }: AiConfig): void {
  leaveCustomModel()
  takeFormerKey() // while the endpoint that it belongs to is still known
  setSetting(ENDPOINT, endpoint === SERVER_URL ? '' : endpoint) // the service's address may change between runs
  setSetting(MODEL, model)
  setSetting(PROVIDER, provider)
  saveApiKey(endpoint, apiKey)
}

/** Lets the cloud service inside the program answer with this model, too. */
export function connectHostedModel({ endpoint, apiKey, model, provider }: AiConfig): void {
  if (isVendorEndpoint(endpoint) || !originOf(endpoint)) return
  if (!apiKey && !isProtectedStorageRead()) return
  const baseUrl = endpoint.replace(/\/+$/, '')
  void setProtected(HOSTED_MODEL, JSON.stringify({ baseUrl, apiKey, model: model || defaultModel, provider }))
}

/** The cloud service inside the program has no model of its own: it passes requests on to the one connected last. */
export function hostedModel(): { baseUrl: string; model: string; provider?: string } | undefined {
  const { baseUrl, model, provider } = isServiceOwn() ? (parseRecord(getProtected(HOSTED_MODEL)) ?? {}) : {}
  if (typeof baseUrl !== 'string' || typeof model !== 'string') return undefined
  return { baseUrl, model, ...(typeof provider === 'string' && { provider }) }
}

/** The service that was connected last, also while the cloud service inside the program stands before it. */
export function connectedService(): AiConfig {
  const config = getAiConfig()
  const passedOnTo = isVendorEndpoint(config.endpoint) ? hostedModel() : undefined
  if (!passedOnTo) return config
  const { baseUrl: endpoint, model, provider } = passedOnTo
  return { endpoint, apiKey: apiKeyFor(endpoint), model, provider }
}

export const isHostedModelMissing = () => isServiceOwn() && isProtectedStorageRead() && !hostedModel()

/** Whether the cloud service has a model to answer with. */
export const canHostAnswer = () => SERVER_URL !== '' && (!isServiceOwn() || hostedModel() !== undefined)

/** Whether the cloud service is the one inside the program. */
export const isServiceOwn = () => originOf(SERVER_URL) !== '' && isLoopbackAddress(SERVER_URL)

export const getSystemPrompt = () => getSetting(SYSTEM_PROMPT) || DEFAULT_SYSTEM_PROMPT

/** What the user has written there. The text that it begins with says no more than the program's own prompts. */
export const ownSystemPrompt = () =>
  getSystemPrompt() === DEFAULT_SYSTEM_PROMPT ? undefined : getSystemPrompt()

export const setSystemPrompt = (text: string) => setSetting(SYSTEM_PROMPT, text)

/** The key that was given for this very service. No other service ever gets it. */
export function apiKeyFor(endpoint: string): string {
  takeFormerKey()
  return storedKeys()[originOf(endpoint)] ?? ''
}

/** Whether a key sent there could be read on the way. */
export function isKeyExposed(endpoint: string): boolean {
  return originOf(endpoint) !== '' && !keepsSecrets(endpoint)
}

/** Empty for anything but a web address. */
export function originOf(endpoint: string): string {
  return /^https?:\/\//i.test(endpoint) && URL.canParse(endpoint) ? new URL(endpoint).origin : ''
}

export function saveApiKey(endpoint: string, apiKey: string): void {
  const write = () => {
    const { [originOf(endpoint)]: _replaced, ...others } = storedKeys()
    void setProtected(API_KEY, JSON.stringify(apiKey ? { ...others, [originOf(endpoint)]: apiKey } : others))
  }
  if (!originOf(endpoint) || apiKey === apiKeyFor(endpoint)) return
  if (isProtectedStorageRead()) write()
  else readProtectedStorage().then(write, () => {}) // written over unread keys, it would wipe them
}

/** One key for each origin. */
const storedKeys = () => (parseRecord(getProtected(API_KEY)) ?? {}) as Record<string, string>

/** Earlier versions kept one key, in plain storage, for whatever endpoint was set. */
function takeFormerKey(): void {
  const key = getSetting(API_KEY)
  if (!key || !isProtectedStorageRead()) return
  const origin = originOf(getSetting(ENDPOINT) || SERVER_URL)
  if (getProtected(API_KEY) !== null) return removeSetting(API_KEY)
  void setProtected(API_KEY, JSON.stringify({ [origin]: key })).then(
    (isSafe) => isSafe && removeSetting(API_KEY),
  )
}

import type { ModelChoice } from '../../../shared/hostApi/models'
import { readAddress, readKey, type ServiceAddress } from '../../../shared/models/address'
import { connectionDialog } from '../../../shared/models/connectionDialog'
import { autoModels } from '../../../shared/models/modelMenu'
import { fullModelName, isSince } from '../../../shared/models/models'
import { hostedServiceOf, type ModelService, serviceAt, serviceById } from '../../../shared/models/services'
import { isCloudAddress } from '../../../shared/serverConfig'
import { AnthropicProvider } from '../protocols/AnthropicProvider'
import { HostedProvider } from '../protocols/HostedProvider'
import { OllamaProvider } from '../protocols/OllamaProvider'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { ResponsesProvider } from '../protocols/ResponsesProvider'
import { ModelError, type ModelFailure } from '../request/ModelError'
import type { LLMProvider, ProviderConfig } from '../request/types'
import { environmentConnection, environmentKey } from './environmentConnection'
import { RoutedProvider } from './RoutedProvider'

const clients = { openai: OpenAIProvider, anthropic: AnthropicProvider, ollama: OllamaProvider }

const defaults = {
  maxRetries: 2,
  timeoutMs: 600_000,
  visionTransport: 'content-array',
} satisfies Partial<ProviderConfig>

type RequestLimits = Partial<Pick<ProviderConfig, 'maxRetries' | 'timeoutMs'>>

/** Creates the client for the chosen model. Throws an error with a message for the user if something is missing. */
function createProvider(choice: ModelChoice, limits: RequestLimits = {}): LLMProvider {
  const { provider, model, apiKey = '', baseUrl = '' } = choice
  const hosted = (model: string) =>
    new HostedProvider({ ...defaults, ...limits, model, apiKey: '', baseUrl: '' })
  if (provider === 'auto' || model === 'auto') {
    const [first, ...others] = autoModels
    return new RoutedProvider([hosted(first), ...others.map(hosted)])
  }
  if (!model) throw missingSetting('model', '还没有选择模型')
  const service = serviceById(provider)
  const needsHost = !apiKey && !baseUrl && service?.needsKey !== false
  if (isCloudAddress(baseUrl) || (needsHost && hostedServiceOf(model))) return hosted(model)
  return createClient(choice, limits)
}

/** Creates the client for a service that the user is connected to, for any of its models. */
export function createClient(
  { provider, model, apiKey = '', baseUrl = '', facts }: ModelChoice,
  limits: RequestLimits = {},
) {
  const service = serviceById(provider)
  const address = addressOf(service, baseUrl)
  const protocol = address.protocol ?? service?.protocol ?? 'openai'
  const key = readKey(apiKey) || environmentKey(address.baseUrl)
  checkKey(key, address)
  const name = protocol === 'anthropic' ? fullModelName(model) : model
  const Client =
    protocol === 'openai' && needsResponses(address.baseUrl, model) ? ResponsesProvider : clients[protocol]
  return new Client({
    ...defaults,
    ...limits,
    model: name,
    facts,
    apiKey: key,
    baseUrl: address.baseUrl,
  })
}

/** Whether OpenAI offers tools with this model only in its responses protocol. Relays rarely know that protocol. */
const needsResponses = (baseUrl: string, model: string): boolean =>
  serviceAt(baseUrl)?.id === 'openai' && isSince(model, 'gpt-5.6')

export const modelRegistry = { createProvider }

function addressOf(service: ModelService | undefined, typed: string): ServiceAddress {
  const text = typed || (service?.id === 'openai' && environmentConnection()?.baseUrl) || service?.baseUrl
  if (!text) throw missingSetting('unreachable', '还没有填写模型服务的地址')
  const address = readAddress(text)
  if (address) return address
  throw missingSetting('unreachable', `地址不完整：${text}`)
}

function checkKey(key: string, { baseUrl }: ServiceAddress): void {
  if (/[^!-~]/.test(key)) throw missingSetting('key', 'API Key 里有不属于密钥的字符')
  const service = serviceAt(baseUrl) // the user's own servers often need no key
  if (!key && service?.needsKey) throw missingSetting('key', `还没有填写 ${service.name} 的 API Key`)
}

/** Returns the error for a missing setting. No request is sent before the user has corrected it. */
function missingSetting(failure: ModelFailure, detail: string): ModelError {
  return new ModelError(failure, `${detail}，请在${connectionDialog}里填写`, { detail })
}

import type { ModelChoice } from '../../../shared/hostApi/models'
import { readAddress, readKey, type ServiceAddress } from '../../../shared/models/address'
import { connectionDialog } from '../../../shared/models/connectionDialog'
import { autoModels } from '../../../shared/models/modelMenu'
import { fullModelName } from '../../../shared/models/models'
import { hostedServiceOf, type ModelService, serviceAt, serviceById } from '../../../shared/models/services'
import { isCloudAddress } from '../../../shared/serverConfig'
import { AnthropicProvider } from '../protocols/AnthropicProvider'
import { HostedProvider } from '../protocols/HostedProvider'
import { OllamaProvider } from '../protocols/OllamaProvider'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { ModelError, type ModelFailure } from '../request/ModelError'
import type { LLMProvider, ProviderConfig } from '../request/types'
import { environmentConnection, environmentKey } from './environmentConnection'
import { RoutedProvider } from './RoutedProvider'

const clients = { openai: OpenAIProvider, anthropic: AnthropicProvider, ollama: OllamaProvider }

const standard = {
  maxRetries: 2,
  timeoutMs: 180_000,
  visionTransport: 'content-array',
} satisfies Partial<ProviderConfig>

type Patience = Partial<Pick<ProviderConfig, 'maxRetries' | 'timeoutMs'>>

/** Makes the client for a choice of model. Throws a text for the user when something is missing. */
function createProvider(choice: ModelChoice, patience: Patience = {}): LLMProvider {
  const { provider, model, apiKey = '', baseUrl = '' } = choice
  const hosted = (model: string) =>
    new HostedProvider({ ...standard, ...patience, model, apiKey: '', baseUrl: '' })
  if (provider === 'auto' || model === 'auto') {
    const [first, ...others] = autoModels
    return new RoutedProvider([hosted(first), ...others.map(hosted)])
  }
  if (!model) throw missing('model', '还没有选择模型')
  const service = serviceById(provider)
  const needsHost = !apiKey && !baseUrl && service?.needsKey !== false
  if (isCloudAddress(baseUrl) || (needsHost && hostedServiceOf(model))) return hosted(model)
  return createClient(choice, patience)
}

/** The client of a service that the user has a connection to, whatever its model. */
export function createClient(
  { provider, model, apiKey = '', baseUrl = '', facts }: ModelChoice,
  patience: Patience = {},
) {
  const service = serviceById(provider)
  const address = addressOf(service, baseUrl)
  const protocol = address.protocol ?? service?.protocol ?? 'openai'
  const key = readKey(apiKey) || environmentKey(address.baseUrl)
  checkKey(key, address)
  const name = protocol === 'anthropic' ? fullModelName(model) : model
  return new clients[protocol]({
    ...standard,
    ...patience,
    model: name,
    facts,
    apiKey: key,
    baseUrl: address.baseUrl,
  })
}

export const modelRegistry = { createProvider }

function addressOf(service: ModelService | undefined, typed: string): ServiceAddress {
  const text = typed || (service?.id === 'openai' && environmentConnection()?.baseUrl) || service?.baseUrl
  if (!text) throw missing('unreachable', '还没有填写模型服务的地址')
  const address = readAddress(text)
  if (address) return address
  throw missing('unreachable', `地址不完整：${text}`)
}

function checkKey(key: string, { baseUrl }: ServiceAddress): void {
  if (/[^!-~]/.test(key)) throw missing('key', 'API Key 里有不属于密钥的字符')
  const service = serviceAt(baseUrl) // servers of one's own often ask for no key
  if (!key && service?.needsKey) throw missing('key', `还没有填写 ${service.name} 的 API Key`)
}

/** Nothing is asked before it is mended. */
function missing(failure: ModelFailure, detail: string): ModelError {
  return new ModelError(failure, `${detail}，请在${connectionDialog}里填写`, { detail })
}

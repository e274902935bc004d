import type { ModelChoice } from '../../../shared/hostApi/models'
import { autoModels } from '../../../shared/models/modelMenu'
import { fullModelName } from '../../../shared/models/models'
import {
  hostedServiceOf,
  type ModelService,
  protocolAt,
  serviceAt,
  serviceById,
} from '../../../shared/models/services'
import { isCloudAddress } from '../../../shared/serverConfig'
import { AnthropicProvider } from '../protocols/AnthropicProvider'
import { HostedProvider } from '../protocols/HostedProvider'
import { OllamaProvider } from '../protocols/OllamaProvider'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import type { LLMProvider, ProviderConfig } from '../request/types'
import { environmentConnection, environmentKey } from './environmentConnection'
import { RoutedProvider } from './RoutedProvider'

const clients = { openai: OpenAIProvider, anthropic: AnthropicProvider, ollama: OllamaProvider }

/** Makes the client for a choice of model. Throws a text for the user when something is missing. */
function createProvider(choice: ModelChoice, { maxRetries = 2 } = {}): LLMProvider {
  const { provider, model, apiKey = '', baseUrl = '' } = choice
  const hosted = (model: string) =>
    new HostedProvider({ ...standard, maxRetries, model, apiKey: '', baseUrl: '' })
  if (provider === 'auto' || model === 'auto') {
    const [first, ...others] = autoModels
    return new RoutedProvider([hosted(first), ...others.map(hosted)])
  }
  if (!model) throw new Error('还没有选择模型')
  const service = serviceById(provider)
  const needsHost = !apiKey && !baseUrl && service?.needsKey !== false
  if (isCloudAddress(baseUrl) || (needsHost && hostedServiceOf(model))) return hosted(model)

  const address = addressOf(service, baseUrl.trim())
  const protocol = protocolAt(address) ?? service?.protocol ?? 'openai'
  const key = apiKey.trim() || environmentKey(address)
  if (!key) demandNoKey(address)
  const name = protocol === 'anthropic' ? fullModelName(model) : model
  return new clients[protocol]({ ...standard, maxRetries, model: name, apiKey: key, baseUrl: address })
}

export const modelRegistry = { createProvider }

const standard = { timeoutMs: 180_000, visionTransport: 'content-array' } satisfies Partial<ProviderConfig>

function addressOf(service: ModelService | undefined, baseUrl: string): string {
  const address =
    baseUrl || (service?.id === 'openai' && environmentConnection()?.baseUrl) || service?.baseUrl
  if (!address) throw new Error('还没有填写模型服务的地址，请在「API 设置」里填写')
  if (!/^https?:\/\/./i.test(address) || !URL.canParse(address))
    throw new Error(`模型服务的地址不完整：${address}（应以 http:// 或 https:// 开头）`)
  return address
}

/** Servers of one's own often ask for no key. */
function demandNoKey(address: string): void {
  const service = serviceAt(address)
  if (service?.needsKey) throw new Error(`还没有填写 ${service.name} 的 API Key，请在「API 设置」里填写`)
}

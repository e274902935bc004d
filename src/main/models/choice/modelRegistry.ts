import type { ModelChoice } from '../../../shared/hostApi/models'
import { isCloudAddress } from '../../../shared/serverConfig'
import { AnthropicProvider } from '../protocols/AnthropicProvider'
import { environmentConnection, environmentKey } from './environmentConnection'
import { HostedProvider, isHostedModel } from '../protocols/HostedProvider'
import { OllamaProvider } from '../protocols/OllamaProvider'
import { OpenAIProvider } from '../protocols/OpenAIProvider'
import { RoutedProvider } from './RoutedProvider'
import { modelServices, sameOrigin, serviceId } from './services'
import type { LLMProvider, ProviderConfig } from '../request/types'

/** Makes the client for a choice of model. Throws a text for the user when something is missing. */
function createProvider({ provider, model, apiKey = '', baseUrl = '' }: ModelChoice): LLMProvider {
  if (provider === 'auto' || model === 'auto')
    return new RoutedProvider([hosted('deepseek-chat'), hosted('GLM-4.7-Flash'), hosted('agnes-2.0-flash')])
  if (!model) throw new Error('还没有选择模型')
  const id = serviceId(provider)
  const nothingGiven = !apiKey && !baseUrl && id !== 'ollama'
  if (isCloudAddress(baseUrl) || (nothingGiven && isHostedModel(model))) return hosted(model)
  const config = { ...standard, model, apiKey: apiKey.trim(), baseUrl: addressOf(id, baseUrl.trim()) }
  if (id === 'ollama') return new OllamaProvider(config)
  config.apiKey ||= environmentKey(config.baseUrl)
  if (!config.apiKey) demandNoKey(config.baseUrl)
  // The settings name an address and no provider: it tells who is spoken to.
  if (id !== 'anthropic' && !sameOrigin(config.baseUrl, modelServices.anthropic?.baseUrl ?? ''))
    return new OpenAIProvider(config)
  return new AnthropicProvider({ ...config, model: datedClaudeModels[model] ?? model })
}

export const modelRegistry = { createProvider }

const standard: Omit<ProviderConfig, 'model' | 'apiKey' | 'baseUrl'> = {
  maxRetries: 2,
  timeoutMs: 180_000,
  visionTransport: 'content-array',
}

/** The service knows these models by the day of their release. */
const datedClaudeModels: Record<string, string> = {
  'claude-3-opus': 'claude-3-opus-20240229',
  'claude-3-sonnet': 'claude-3-sonnet-20240229',
  'claude-3-haiku': 'claude-3-haiku-20240307',
  'claude-3.5-sonnet': 'claude-3-5-sonnet-20241022',
  'claude-3-5-sonnet': 'claude-3-5-sonnet-20241022',
  'claude-3-5-haiku': 'claude-3-5-haiku-20241022',
}

function hosted(model: string): LLMProvider {
  return new HostedProvider({ ...standard, model, apiKey: '', baseUrl: '' })
}

function addressOf(id: string, baseUrl: string): string {
  const address =
    baseUrl || (id === 'openai' && environmentConnection()?.baseUrl) || modelServices[id]?.baseUrl
  if (!address) throw new Error('还没有填写模型服务的地址，请在「API 设置」里填写')
  if (!/^https?:\/\/./i.test(address) || !URL.canParse(address))
    throw new Error(`模型服务的地址不完整：${address}（应以 http:// 或 https:// 开头）`)
  return address
}

/** Servers of one's own often ask for no key. */
function demandNoKey(baseUrl: string): void {
  const service = Object.values(modelServices).find((known) => sameOrigin(known.baseUrl, baseUrl))
  if (service?.needsKey) throw new Error(`还没有填写 ${service.name} 的 API Key，请在「API 设置」里填写`)
}

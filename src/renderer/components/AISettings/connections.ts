import type { DetectedConnection } from '../../../shared/hostApi/models'
import { SERVER_URL } from '../../services/serverApi'

/** Each with a model that it surely has. */
export const ENDPOINT_PRESETS = [
  { label: '本机服务端 (免费)', value: SERVER_URL, model: 'deepseek-chat' },
  { label: 'OpenAI', value: 'https://api.openai.com/v1', model: 'gpt-4o' },
  { label: 'DeepSeek API', value: 'https://api.deepseek.com/v1', model: 'deepseek-chat' },
  { label: 'Anthropic', value: 'https://api.anthropic.com', model: 'claude-3-5-sonnet-20241022' },
]

export const MODEL_PRESETS = [
  { label: 'GPT-3.5 Turbo', value: 'gpt-3.5-turbo' },
  { label: 'GPT-4o', value: 'gpt-4o' },
  { label: 'GPT-4 Turbo', value: 'gpt-4-turbo' },
  { label: 'DeepSeek V3', value: 'deepseek-chat' },
  { label: 'Claude 3.5', value: 'claude-3-5-sonnet-20241022' },
  { label: 'Gemini 2.0 Flash', value: 'gemini-2.0-flash' },
]

/** The address under which a found service speaks the common chat interface. */
export function endpointOf({ provider, baseUrl }: DetectedConnection): string {
  const address = baseUrl.replace(/\/+$/, '')
  return provider === 'ollama' && !address.endsWith('/v1') ? `${address}/v1` : address
}

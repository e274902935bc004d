import { defaultModel } from '../../../shared/models/modelMenu'
import { serviceById } from '../../../shared/models/services'
import { SERVER_URL } from '../../services/serverApi'

/** Each with a model that it surely has. */
export const ENDPOINT_PRESETS = [
  { label: '本机服务端 (免费)', value: SERVER_URL, model: defaultModel },
  { label: 'OpenAI', value: addressOf('openai'), model: 'gpt-4o' },
  { label: 'DeepSeek API', value: addressOf('deepseek'), model: 'deepseek-chat' },
  { label: 'Anthropic', value: addressOf('claude'), model: 'claude-sonnet-4-5' },
]

function addressOf(service: string): string {
  return serviceById(service)?.baseUrl ?? ''
}

import { sameOrigin } from '../addresses'
import { cloudPaths } from '../deployment'

/** The protocol of a service. The clients are in `main/models/protocols`. */
export type Protocol = 'openai' | 'anthropic' | 'ollama'

export interface ModelService {
  id: string
  name: string
  /** The default address; empty for a service that can only be reached through the cloud service. */
  baseUrl: string
  protocol: Protocol
  needsKey: boolean
  /** The web page on which users get their API keys. */
  keyPage?: string
  /** Matches the service's keys, if they can be told from those of other services. */
  keyForm?: RegExp
  /** Whether each answer must come back with its `reasoning_content`, if only with an empty one. */
  needsReasoning?: true
  /** The model that is used until the user chooses one; if it isn't listed any more, the one most like it. */
  usualModel?: string
  /** An alternative id that some callers use. */
  otherId?: string
  /** Path of the cloud service for this service's models, whose names begin with its id. */
  hostedPath?: string
}

/** Every model service that the program knows. To add a service, add an entry here. */
export const modelServices: ModelService[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    baseUrl: 'https://api.openai.com/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://platform.openai.com/api-keys',
    keyForm: /^sk-(?:proj|svcacct|admin)-/,
    usualModel: 'gpt-5.4',
  },
  {
    id: 'claude',
    otherId: 'anthropic',
    name: 'Anthropic Claude',
    baseUrl: 'https://api.anthropic.com',
    protocol: 'anthropic',
    needsKey: true,
    keyPage: 'https://console.anthropic.com/settings/keys',
    keyForm: /^sk-ant-/,
    usualModel: 'claude-sonnet-5',
  },
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: 'https://api.deepseek.com/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://platform.deepseek.com/api_keys',
    needsReasoning: true,
    usualModel: 'deepseek-flash',
    hostedPath: cloudPaths.deepseekChat,
  },
  {
    id: 'glm',
    otherId: 'zhipu',
    name: '智谱 GLM',
    baseUrl: 'https://open.bigmodel.cn/api/paas/v4',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://open.bigmodel.cn/usercenter/apikeys',
    keyForm: /^[\da-f]{32}\.\w{16}$/,
    usualModel: 'glm-4.7-flash',
    hostedPath: cloudPaths.glmChat,
  },
  {
    id: 'moonshot',
    name: 'Moonshot',
    baseUrl: 'https://api.moonshot.cn/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://platform.moonshot.cn/console/api-keys',
    needsReasoning: true,
    usualModel: 'kimi-k3',
  },
  {
    id: 'qwen',
    name: '通义千问',
    baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://bailian.console.aliyun.com/?tab=model#/api-key',
    usualModel: 'qwen-plus',
  },
  {
    id: 'ark',
    name: '火山方舟 豆包',
    baseUrl: 'https://ark.cn-beijing.volces.com/api/v3',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://console.volcengine.com/ark/region:ark+cn-beijing/apiKey',
    usualModel: 'doubao-seed-2-1-pro-260915',
  },
  {
    id: 'siliconflow',
    name: '硅基流动',
    baseUrl: 'https://api.siliconflow.cn/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://cloud.siliconflow.cn/account/ak',
    usualModel: 'deepseek-ai/DeepSeek-V4.1-Flash',
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    baseUrl: 'https://openrouter.ai/api/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://openrouter.ai/settings/keys',
    keyForm: /^sk-or-/,
    usualModel: 'deepseek/deepseek-v4.1-flash',
  },
  {
    id: 'gemini',
    name: 'Gemini',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://aistudio.google.com/apikey',
    keyForm: /^AIza/,
    usualModel: 'gemini-3.8-flash',
  },
  {
    id: 'ollama',
    name: 'Ollama (本地)',
    baseUrl: 'http://127.0.0.1:11434',
    protocol: 'ollama',
    needsKey: false,
  },
  {
    id: 'agnes',
    name: 'Agnes AI',
    baseUrl: '',
    protocol: 'openai',
    needsKey: true,
    hostedPath: cloudPaths.agnesChat,
  },
]

export function serviceById(id: string): ModelService | undefined {
  return modelServices.find((service) => service.id === id || service.otherId === id)
}

/** Returns the service to which a key belongs, if the key's format tells it. */
export function serviceOfKey(key: string): ModelService | undefined {
  return modelServices.find(({ keyForm }) => keyForm?.test(key))
}

export function serviceAt(address: string): ModelService | undefined {
  return modelServices.find(({ baseUrl }) => sameOrigin(baseUrl, address))
}

/** Returns the service whose models the cloud service offers under such a name. */
export function hostedServiceOf(model: string): ModelService | undefined {
  return modelServices.find(({ id, hostedPath }) => hostedPath && model.toLowerCase().startsWith(`${id}-`))
}

import { cloudPaths } from '../deployment'

/** How a service is spoken to. The clients stand in `main/models/protocols`. */
export type Protocol = 'openai' | 'anthropic' | 'ollama'

export interface ModelService {
  id: string
  name: string
  /** Used when no address is given; none for a service that only the cloud service reaches. */
  baseUrl: string
  protocol: Protocol
  needsKey: boolean
  /** Where its users get their keys. */
  keyPage?: string
  /** How its keys look, where no other service's look so. */
  keyForm?: RegExp
  /** A good one of its models, for who hasn't chosen yet. */
  usualModel?: string
  /** Asked in its place when the user wants deep thought. */
  thinkingModel?: string
  /** What some callers call it. */
  otherId?: string
  /** Where the cloud service answers for this service's models: those whose names begin with its id. */
  hostedPath?: string
}

/** Every model service that the program knows. A new one needs an entry here, and nothing else. */
export const modelServices: ModelService[] = [
  {
    id: 'openai',
    name: 'OpenAI',
    baseUrl: 'https://api.openai.com/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://platform.openai.com/api-keys',
    keyForm: /^sk-(?:proj|svcacct|admin)-/,
    usualModel: 'gpt-4o',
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
    usualModel: 'claude-sonnet-4-5',
  },
  {
    id: 'deepseek',
    name: 'DeepSeek',
    baseUrl: 'https://api.deepseek.com/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://platform.deepseek.com/api_keys',
    usualModel: 'deepseek-chat',
    thinkingModel: 'deepseek-reasoner',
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
    usualModel: 'kimi-k2.5',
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
    usualModel: 'doubao-seed-1-6-250615',
  },
  {
    id: 'siliconflow',
    name: '硅基流动',
    baseUrl: 'https://api.siliconflow.cn/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://cloud.siliconflow.cn/account/ak',
    usualModel: 'deepseek-ai/DeepSeek-V3',
  },
  {
    id: 'openrouter',
    name: 'OpenRouter',
    baseUrl: 'https://openrouter.ai/api/v1',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://openrouter.ai/settings/keys',
    keyForm: /^sk-or-/,
    usualModel: 'deepseek/deepseek-chat',
  },
  {
    id: 'gemini',
    name: 'Gemini',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
    protocol: 'openai',
    needsKey: true,
    keyPage: 'https://aistudio.google.com/apikey',
    keyForm: /^AIza/,
    usualModel: 'gemini-2.5-flash',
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

/** The service that a key is for, as far as its form tells. */
export function serviceOfKey(key: string): ModelService | undefined {
  return modelServices.find(({ keyForm }) => keyForm?.test(key))
}

export function serviceAt(address: string): ModelService | undefined {
  return modelServices.find(({ baseUrl }) => sameOrigin(baseUrl, address))
}

/** The service behind the cloud service that has a model of this name. */
export function hostedServiceOf(model: string): ModelService | undefined {
  return modelServices.find(({ id, hostedPath }) => hostedPath && model.toLowerCase().startsWith(`${id}-`))
}

export function sameOrigin(one: string, other: string): boolean {
  return URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin
}

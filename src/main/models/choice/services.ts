/** A model service that the program knows by name. */
interface ModelService {
  name: string
  /** Used when no address is given. */
  baseUrl: string
  needsKey: boolean
}

export const modelServices: Record<string, ModelService> = {
  openai: { name: 'OpenAI', baseUrl: 'https://api.openai.com/v1', needsKey: true },
  anthropic: { name: 'Anthropic Claude', baseUrl: 'https://api.anthropic.com', needsKey: true },
  deepseek: { name: 'DeepSeek', baseUrl: 'https://api.deepseek.com/v1', needsKey: true },
  zhipu: { name: '智谱 GLM', baseUrl: 'https://open.bigmodel.cn/api/paas/v4', needsKey: true },
  moonshot: { name: 'Moonshot', baseUrl: 'https://api.moonshot.cn/v1', needsKey: true },
  qwen: { name: '通义千问', baseUrl: 'https://dashscope.aliyuncs.com/compatible-mode/v1', needsKey: true },
  gemini: {
    name: 'Gemini',
    baseUrl: 'https://generativelanguage.googleapis.com/v1beta/openai',
    needsKey: true,
  },
  ollama: { name: 'Ollama', baseUrl: 'http://127.0.0.1:11434', needsKey: false },
}

/**
 * Other names that callers use, each with its key in `modelServices`.
 */
const otherIds: Record<string, string> = { claude: 'anthropic', glm: 'zhipu' }

/** One id for each service, whatever a caller calls it. */
export function serviceId(provider: string): string {
  // `claude` becomes `anthropic`. A name without an entry comes back unchanged, so the result need
  // not be a key of `modelServices`.
  return otherIds[provider] ?? provider
}

export function sameOrigin(one: string, other: string): boolean {
  return URL.canParse(one) && URL.canParse(other) && new URL(one).origin === new URL(other).origin
}

/** A service that models come from. */
export interface ProviderPreset {
  /**
   * Models refer to their provider by this id, so both lists have to change together.
   */
  id: string
  /**
   * Can differ from the id: 'claude' has the label 'Anthropic Claude'.
   */
  label: string
  /**
   * Among the built-in providers, only 'custom' starts disabled.
   */
  enabled: boolean
  /**
   * Ids of models, which needn't have a ModelPreset: 'gpt-4-turbo' is listed for OpenAI but not
   * described in builtInModels. The list is empty for 'ollama' and 'custom', so don't rely on a
   * first element.
   */
  models: string[]
  /**
   * Of the built-in providers, only 'ollama' sets this, to a port on the user's own machine.
   */
  baseUrl?: string
  /**
   * No built-in provider has one, so code that reads it must expect undefined.
   */
  apiKey?: string
}

/**
 * A capability has to be added here before a preset can name it; a misspelt one doesn't compile.
 */
type ModelCapability = 'chat' | 'agent' | 'code' | 'vision' | 'function_calling' | 'thinking'

/**
 * What is known of one model. The prices are per thousand tokens, so 10,000 input and 2,000 output
 * tokens of 'gpt-4o' cost 10 × 0.005 + 2 × 0.015 = 0.08 USD. A missing price differs from a price
 * of 0: 'auto' has none, while the Agnes models state 0.
 */
export interface ModelPreset {
  /**
   * Compared exactly, including case, as in 'GLM-4-Flash'. An agent stores this id as its model,
   * so after a renaming modelOfAgent no longer finds the preset for it.
   */
  id: string
  name: string
  /**
   * The id of a ProviderPreset. It is a plain string, so the compiler doesn't notice a wrong one.
   */
  provider: string
  /** In tokens; 0 when unknown. */
  contextLength: number
  /**
   * This is 0 for 'auto', like contextLength, so it can't be used as a limit there.
   */
  maxTokens: number
  /**
   * Empty for 'auto', so a search for models with a certain capability leaves it out.
   */
  capabilities: ModelCapability[]
  description: string
  /** For a thousand tokens. */
  pricing?: { inputPer1K: number; outputPer1K: number; currency: string }
  /**
   * True for every model in builtInModels, so false can only come from models defined elsewhere.
   */
  isBuiltIn: boolean
}

/**
 * The providers 'ollama' and 'custom' have no models in either list here. The array isn't
 * readonly, and a change made in place would be seen by everything that imports it.
 */
export const builtInProviders: ProviderPreset[] = [
  { id: 'auto', label: '智能自动分配', enabled: true, models: ['auto'] },
  {
    id: 'openai',
    label: 'OpenAI',
    enabled: true,
    models: ['gpt-4o', 'gpt-4o-mini', 'gpt-4-turbo', 'gpt-3.5-turbo'],
  },
  {
    id: 'claude',
    label: 'Anthropic Claude',
    enabled: true,
    models: ['claude-3-opus', 'claude-3-sonnet', 'claude-3-haiku', 'claude-3.5-sonnet'],
  },
  {
    id: 'deepseek',
    label: 'DeepSeek',
    enabled: true,
    models: ['deepseek-chat', 'deepseek-coder', 'deepseek-reasoner'],
  },
  { id: 'glm', label: '智谱 GLM', enabled: true, models: ['GLM-4.5-Flash', 'GLM-4.7-Flash', 'GLM-4-Flash'] },
  { id: 'ollama', label: 'Ollama (本地)', enabled: true, models: [], baseUrl: 'http://127.0.0.1:11434' },
  { id: 'agnes', label: 'Agnes AI', enabled: true, models: ['agnes-2.0-flash', 'agnes-1.5-flash'] },
  { id: 'custom', label: '自定义', enabled: false, models: [] },
]

/**
 * Each id here is also in the models of its provider, which a new entry should keep to. The id
 * 'auto' is the same string as CHOSEN_MODEL, with which an agent says that it has no model of its
 * own.
 */
export const builtInModels: ModelPreset[] = [
  {
    id: 'auto',
    name: '智能自动分配',
    provider: 'auto',
    contextLength: 0,
    maxTokens: 0,
    capabilities: [],
    description: '根据任务类型自动选择最优 AI 模型，兼顾速度与质量',
    isBuiltIn: true,
  },
  {
    id: 'gpt-4o',
    name: 'GPT-4o',
    provider: 'openai',
    contextLength: 128000,
    maxTokens: 4096,
    capabilities: ['chat', 'agent', 'code', 'vision', 'function_calling'],
    description: 'OpenAI 旗舰模型，适合复杂推理、多模态任务和高质量内容生成',
    pricing: { inputPer1K: 0.005, outputPer1K: 0.015, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'gpt-4o-mini',
    name: 'GPT-4o Mini',
    provider: 'openai',
    contextLength: 128000,
    maxTokens: 4096,
    capabilities: ['chat', 'code', 'function_calling'],
    description: '轻量级模型，适合简单对话、代码生成和快速任务',
    pricing: { inputPer1K: 0.00015, outputPer1K: 0.0006, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'claude-3.5-sonnet',
    name: 'Claude 3.5 Sonnet',
    provider: 'claude',
    contextLength: 200000,
    maxTokens: 8192,
    capabilities: ['chat', 'agent', 'code', 'vision', 'function_calling', 'thinking'],
    description: '长上下文专家，适合大文档分析、深度思考和复杂代码审查',
    pricing: { inputPer1K: 0.003, outputPer1K: 0.015, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'deepseek-chat',
    name: 'DeepSeek Chat',
    provider: 'deepseek',
    contextLength: 500000,
    maxTokens: 4096,
    capabilities: ['chat', 'code', 'function_calling'],
    description: '高性价比通用模型，适合日常对话和中等复杂度任务',
    pricing: { inputPer1K: 0.00014, outputPer1K: 0.00028, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'deepseek-coder',
    name: 'DeepSeek Coder',
    provider: 'deepseek',
    contextLength: 500000,
    maxTokens: 4096,
    capabilities: ['chat', 'code', 'function_calling'],
    description: '专注代码生成与技术文档，适合编程和结构化输出场景',
    pricing: { inputPer1K: 0.00014, outputPer1K: 0.00028, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'deepseek-reasoner',
    name: 'DeepSeek Reasoner',
    provider: 'deepseek',
    contextLength: 500000,
    maxTokens: 8192,
    capabilities: ['chat', 'code', 'thinking', 'function_calling'],
    description: '深度推理模型（思维链），适合数学、逻辑推理和复杂分析',
    pricing: { inputPer1K: 0.00055, outputPer1K: 0.00219, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'GLM-4.7-Flash',
    name: 'GLM-4.7-Flash',
    provider: 'glm',
    contextLength: 128000,
    maxTokens: 8192,
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: '智谱最新旗舰 Flash 模型，速度与质量均衡，适合各类通用任务',
    pricing: { inputPer1K: 0.0005, outputPer1K: 0.0015, currency: 'CNY' },
    isBuiltIn: true,
  },
  {
    id: 'GLM-4.5-Flash',
    name: 'GLM-4.5-Flash',
    provider: 'glm',
    contextLength: 128000,
    maxTokens: 8192,
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: '国产高性价比模型，适合分类、需求分析、工具调用等轻量任务',
    pricing: { inputPer1K: 0.0005, outputPer1K: 0.0015, currency: 'CNY' },
    isBuiltIn: true,
  },
  {
    id: 'GLM-4-Flash',
    name: 'GLM-4-Flash',
    provider: 'glm',
    contextLength: 128000,
    maxTokens: 4096,
    capabilities: ['chat', 'code', 'function_calling'],
    description: '稳定可靠的轻量 Flash 模型，适合简单对话和快速任务',
    pricing: { inputPer1K: 0.0001, outputPer1K: 0.0003, currency: 'CNY' },
    isBuiltIn: true,
  },
  {
    id: 'agnes-2.0-flash',
    name: 'Agnes 2.0 Flash',
    provider: 'agnes',
    contextLength: 128000,
    maxTokens: 8192,
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: '高质量通用模型，适合内容撰写、大纲设计和质量审核等核心场景',
    pricing: { inputPer1K: 0, outputPer1K: 0, currency: 'USD' },
    isBuiltIn: true,
  },
  {
    id: 'agnes-1.5-flash',
    name: 'Agnes 1.5 Flash',
    provider: 'agnes',
    contextLength: 128000,
    maxTokens: 4096,
    capabilities: ['chat', 'code'],
    description: '轻量版本，适合简单对话、快速内容生成和辅助任务',
    pricing: { inputPer1K: 0, outputPer1K: 0, currency: 'USD' },
    isBuiltIn: true,
  },
]

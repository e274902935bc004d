import { type ModelPrice, modelFacts } from './models'
import { serviceById } from './services'

/** A model service in the page's selection, with the user's settings for it. */
export interface ProviderPreset {
  id: string
  label: string
  enabled: boolean
  models: string[]
  baseUrl?: string
  apiKey?: string
}

type ModelCapability = 'chat' | 'agent' | 'code' | 'vision' | 'function_calling' | 'thinking'

/** A model in the page's selection. */
export interface ModelPreset {
  id: string
  name: string
  provider: string
  /** In tokens; 0 when unknown. */
  contextLength: number
  maxTokens: number
  capabilities: ModelCapability[]
  description: string
  pricing?: ModelPrice
  isBuiltIn: boolean
}

/** The default model after installation. */
export const defaultModel = 'deepseek-chat'

/** An agent with this model uses the one that is chosen in the chat. */
export const CHOSEN_MODEL = 'auto'

/** The models that "auto" tries, in this order. */
export const autoModels = ['deepseek-chat', 'GLM-4.7-Flash', 'agnes-2.0-flash'] as const

/** Suggestions of the connection dialog for services that don't list their models. */
export const MODEL_PRESETS = [
  { label: 'GPT-3.5 Turbo', value: 'gpt-3.5-turbo' },
  { label: 'GPT-4o', value: 'gpt-4o' },
  { label: 'GPT-4 Turbo', value: 'gpt-4-turbo' },
  { label: 'DeepSeek V3', value: 'deepseek-chat' },
  { label: 'Claude 3.5', value: 'claude-3-5-sonnet-20241022' },
  { label: 'Gemini 2.0 Flash', value: 'gemini-2.0-flash' },
]

export const builtInProviders: ProviderPreset[] = [
  { id: 'auto', label: '智能自动分配', enabled: true, models: ['auto'] },
  provider('openai', ['gpt-4o', 'gpt-4o-mini', 'gpt-4-turbo', 'gpt-3.5-turbo']),
  provider('claude', ['claude-3-opus', 'claude-3-sonnet', 'claude-3-haiku', 'claude-3.5-sonnet']),
  provider('deepseek', ['deepseek-chat', 'deepseek-coder', 'deepseek-reasoner']),
  provider('glm', ['GLM-4.5-Flash', 'GLM-4.7-Flash', 'GLM-4-Flash']),
  { ...provider('ollama', []), baseUrl: serviceById('ollama')?.baseUrl },
  provider('agnes', ['agnes-2.0-flash', 'agnes-1.5-flash']),
  { id: 'custom', label: '自定义', enabled: false, models: [] },
]

export const builtInModels: ModelPreset[] = [
  model({
    id: 'auto',
    name: '智能自动分配',
    provider: 'auto',
    capabilities: [],
    description: '根据任务类型自动选择最优 AI 模型，兼顾速度与质量',
  }),
  model({
    id: 'gpt-4o',
    name: 'GPT-4o',
    provider: 'openai',
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: 'OpenAI 旗舰模型，适合复杂推理、多模态任务和高质量内容生成',
  }),
  model({
    id: 'gpt-4o-mini',
    name: 'GPT-4o Mini',
    provider: 'openai',
    capabilities: ['chat', 'code', 'function_calling'],
    description: '轻量级模型，适合简单对话、代码生成和快速任务',
  }),
  model({
    id: 'claude-3.5-sonnet',
    name: 'Claude 3.5 Sonnet',
    provider: 'claude',
    capabilities: ['chat', 'agent', 'code', 'function_calling', 'thinking'],
    description: '长上下文专家，适合大文档分析、深度思考和复杂代码审查',
  }),
  model({
    id: 'deepseek-chat',
    name: 'DeepSeek Chat',
    provider: 'deepseek',
    capabilities: ['chat', 'code', 'function_calling'],
    description: '高性价比通用模型，适合日常对话和中等复杂度任务',
  }),
  model({
    id: 'deepseek-coder',
    name: 'DeepSeek Coder',
    provider: 'deepseek',
    capabilities: ['chat', 'code', 'function_calling'],
    description: '专注代码生成与技术文档，适合编程和结构化输出场景',
  }),
  model({
    id: 'deepseek-reasoner',
    name: 'DeepSeek Reasoner',
    provider: 'deepseek',
    capabilities: ['chat', 'code', 'thinking', 'function_calling'],
    description: '深度推理模型（思维链），适合数学、逻辑推理和复杂分析',
  }),
  model({
    id: 'GLM-4.7-Flash',
    name: 'GLM-4.7-Flash',
    provider: 'glm',
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: '智谱最新旗舰 Flash 模型，速度与质量均衡，适合各类通用任务',
  }),
  model({
    id: 'GLM-4.5-Flash',
    name: 'GLM-4.5-Flash',
    provider: 'glm',
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: '国产高性价比模型，适合分类、需求分析、工具调用等轻量任务',
  }),
  model({
    id: 'GLM-4-Flash',
    name: 'GLM-4-Flash',
    provider: 'glm',
    capabilities: ['chat', 'code', 'function_calling'],
    description: '稳定可靠的轻量 Flash 模型，适合简单对话和快速任务',
  }),
  model({
    id: 'agnes-2.0-flash',
    name: 'Agnes 2.0 Flash',
    provider: 'agnes',
    capabilities: ['chat', 'agent', 'code', 'function_calling'],
    description: '高质量通用模型，适合内容撰写、大纲设计和质量审核等核心场景',
  }),
  model({
    id: 'agnes-1.5-flash',
    name: 'Agnes 1.5 Flash',
    provider: 'agnes',
    capabilities: ['chat', 'code'],
    description: '轻量版本，适合简单对话、快速内容生成和辅助任务',
  }),
]

function provider(id: string, models: string[]): ProviderPreset {
  return { id, label: serviceById(id)?.name ?? id, enabled: true, models }
}

/** Adds the known properties of a model to its texts. */
function model(
  texts: Pick<ModelPreset, 'id' | 'name' | 'provider' | 'capabilities' | 'description'>,
): ModelPreset {
  const { contextLength = 0, answerLimit = 0, vision, price } = modelFacts(texts.id)
  return {
    ...texts,
    contextLength,
    maxTokens: answerLimit,
    capabilities: vision ? [...texts.capabilities, 'vision'] : texts.capabilities,
    ...(price && { pricing: price }),
    isBuiltIn: true,
  }
}

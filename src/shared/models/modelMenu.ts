/** A model in the page's selection. */
export interface ModelPreset {
  id: string
  name: string
  /** The id of its service. */
  provider: string
  description: string
  /** The connected service has listed the model. All others are built in. */
  isFromService?: true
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

export const builtInModels: ModelPreset[] = [
  {
    id: 'auto',
    name: '智能自动分配',
    provider: 'auto',
    description: '根据任务类型自动选择最优 AI 模型，兼顾速度与质量',
  },
  {
    id: 'gpt-4o',
    name: 'GPT-4o',
    provider: 'openai',
    description: 'OpenAI 旗舰模型，适合复杂推理、多模态任务和高质量内容生成',
  },
  {
    id: 'gpt-4o-mini',
    name: 'GPT-4o Mini',
    provider: 'openai',
    description: '轻量级模型，适合简单对话、代码生成和快速任务',
  },
  {
    id: 'claude-3.5-sonnet',
    name: 'Claude 3.5 Sonnet',
    provider: 'claude',
    description: '长上下文专家，适合大文档分析、深度思考和复杂代码审查',
  },
  {
    id: 'deepseek-chat',
    name: 'DeepSeek Chat',
    provider: 'deepseek',
    description: '高性价比通用模型，适合日常对话和中等复杂度任务',
  },
  {
    id: 'deepseek-coder',
    name: 'DeepSeek Coder',
    provider: 'deepseek',
    description: '专注代码生成与技术文档，适合编程和结构化输出场景',
  },
  {
    id: 'deepseek-reasoner',
    name: 'DeepSeek Reasoner',
    provider: 'deepseek',
    description: '深度推理模型（思维链），适合数学、逻辑推理和复杂分析',
  },
  {
    id: 'GLM-4.7-Flash',
    name: 'GLM-4.7-Flash',
    provider: 'glm',
    description: '智谱最新旗舰 Flash 模型，速度与质量均衡，适合各类通用任务',
  },
  {
    id: 'GLM-4.5-Flash',
    name: 'GLM-4.5-Flash',
    provider: 'glm',
    description: '国产高性价比模型，适合分类、需求分析、工具调用等轻量任务',
  },
  {
    id: 'GLM-4-Flash',
    name: 'GLM-4-Flash',
    provider: 'glm',
    description: '稳定可靠的轻量 Flash 模型，适合简单对话和快速任务',
  },
  {
    id: 'agnes-2.0-flash',
    name: 'Agnes 2.0 Flash',
    provider: 'agnes',
    description: '高质量通用模型，适合内容撰写、大纲设计和质量审核等核心场景',
  },
  {
    id: 'agnes-1.5-flash',
    name: 'Agnes 1.5 Flash',
    provider: 'agnes',
    description: '轻量版本，适合简单对话、快速内容生成和辅助任务',
  },
]

import { modelServices } from '../models/services'

/** The model services that an agent can use; "auto" uses the model that is chosen in the chat. */
export const AGENT_PROVIDERS = ['auto', ...modelServices.map(({ id }) => id), 'custom']
/** Ids that older agent files use for some services. */
const formerProviders = modelServices.flatMap(({ otherId }) => otherId ?? [])

/** JSON Schema of an agent file's (.vesk) front matter. Editors use it for checks and explanations. */
export const agentFileSchema = {
  type: 'object',
  required: ['name'],
  additionalProperties: false,
  properties: {
    name: { type: 'string', description: '智能体名称（必填）' },
    description: { type: 'string', description: '智能体描述' },
    icon: { type: 'string', description: '图标（emoji）' },
    color: { type: 'string', pattern: '^#[0-9a-fA-F]{6}$', description: '主题色（十六进制）' },
    provider: {
      type: 'string',
      enum: [...AGENT_PROVIDERS, ...formerProviders],
      description: '模型提供商',
    },
    model: { type: 'string', description: '模型名称' },
    temperature: { type: 'number', minimum: 0, maximum: 2, description: '温度（0-2）' },
    maxIterations: { type: 'integer', minimum: 0, description: '最大迭代次数，0=无限制' },
    autoApproveTools: { type: 'boolean', description: '是否自动审批工具调用' },
    tools: { type: 'array', items: { type: 'string' }, description: '启用的工具列表' },
    tags: { type: 'array', items: { type: 'string' }, description: '标签列表' },
  },
} as const

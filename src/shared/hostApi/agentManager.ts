import type { AnswerWith, OperationResult, Subscribe } from '../result'

/** An agent that the user has made: a role with its own instructions, model and tools. */
export interface AgentDefinition {
  id: string
  name: string
  /** The name of an icon, or an emoji. */
  icon: string
  description: string
  model: string
  provider: string
  tags: string[]
  color: string
  config: AgentConfig
  /** ISO 8601, like the next. */
  createdAt: string
  updatedAt: string
}

/** How an agent works. */
interface AgentConfig {
  temperature: number
  /** How often it may ask its model in one task; 0 for no limit. */
  maxIterations: number
  /** Otherwise it asks before it writes or runs anything. What can't be undone is asked for in any case. */
  autoApproveTools: boolean
  systemPrompt: string
  /** None means all. */
  enabledTools: string[]
}

export type AgentFields = Partial<Omit<AgentDefinition, 'id' | 'createdAt' | 'updatedAt' | 'config'>> & {
  config?: Partial<AgentConfig>
}

type AgentAnswer = AnswerWith<{ agent: AgentDefinition }>

export interface AgentManagerApi {
  /** The one that was changed last stands first. */
  list(): Promise<AnswerWith<{ agents: AgentDefinition[] }>>
  get(id: string): Promise<AgentAnswer>
  create(fields: AgentFields): Promise<AgentAnswer>
  /** What the fields leave out stays, also within `config`. */
  update(id: string, fields: AgentFields): Promise<AgentAnswer>
  delete(id: string): Promise<OperationResult>
  /** Whoever has changed or made it. Without an agent, it was deleted. */
  onChanged: Subscribe<[id: string, agent?: AgentDefinition]>
}

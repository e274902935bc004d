import type { ResultWith, OperationResult, Subscribe } from '../result'

/** An agent that the user has created: a role with its own instructions, model and tools. */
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
  /** An ISO 8601 time, as is `updatedAt`. */
  createdAt: string
  updatedAt: string
}

/** How an agent works. */
interface AgentConfig {
  temperature: number
  /** The maximum number of model requests in one task; 0 for no limit. */
  maxIterations: number
  /**
   * When false, the user approves each call that writes or runs something. Calls that can't be undone always need
   * approval.
   */
  autoApproveTools: boolean
  systemPrompt: string
  /** An empty list means all tools. */
  enabledTools: string[]
}

export type AgentFields = Partial<Omit<AgentDefinition, 'id' | 'createdAt' | 'updatedAt' | 'config'>> & {
  config?: Partial<AgentConfig>
}

type AgentAnswer = ResultWith<{ agent: AgentDefinition }>

export interface AgentManagerApi {
  /** Returns the agents, the last changed one first. */
  list(): Promise<ResultWith<{ agents: AgentDefinition[] }>>
  get(id: string): Promise<AgentAnswer>
  create(fields: AgentFields): Promise<AgentAnswer>
  /** Changes only the given fields, also within `config`. */
  update(id: string, fields: AgentFields): Promise<AgentAnswer>
  delete(id: string): Promise<OperationResult>
  /** An agent was created, changed or deleted (then `agent` is undefined) in any window. */
  onChanged: Subscribe<[id: string, agent?: AgentDefinition]>
}

import type { LLMProvider } from '../../models/request/types'
import type { runCommand } from '../../tools/commands/runCommand'
import type { HumanDecisionManager } from './questions/HumanDecisionManager'
import type { TaskToolRegistry } from '../toolset/registryView'
import type { AgentState, StateUpdate } from './state/AgentState'
import type { StreamingManager } from './stream/StreamingManager'

/** The services that a node of the pipeline uses. */
export interface NodeContext {
  llmProvider: LLMProvider
  /** Contains only the tools that the task may use. */
  toolRegistry: TaskToolRegistry
  stream: StreamingManager
  decisionMgr: HumanDecisionManager
  /** Runs a command with all safety checks. */
  runCommand: typeof runCommand
  signal: AbortSignal
}

/** A step of the pipeline. Returns only the changed fields, which the graph merges into the state. */
export type AgentNode = (state: AgentState, context: NodeContext) => Promise<StateUpdate>

/** The steps of the pipeline graph. */
export interface AgentNodes {
  analyze: AgentNode
  execute: AgentNode
  verify: AgentNode
  completionCheck: AgentNode
  finalize: AgentNode
  reflect: AgentNode
}

import type { LLMProvider } from '../../models/request/types'
import type { runCommand } from '../../tools/commands/runCommand'
import type { HumanDecisionManager } from './questions/HumanDecisionManager'
import type { TaskToolRegistry } from '../toolset/registryView'
import type { AgentState, StateUpdate } from './state/AgentState'
import type { StreamingManager } from './stream/StreamingManager'

/** What a node works with. */
export interface NodeContext {
  llmProvider: LLMProvider
  /** Holds what the task may use, and nothing else. */
  toolRegistry: TaskToolRegistry
  stream: StreamingManager
  decisionMgr: HumanDecisionManager
  /** The one guarded way to run a command. */
  runCommand: typeof runCommand
  signal: AbortSignal
}

/** Answers only what it changed; the graph merges it into the state. */
export type AgentNode = (state: AgentState, context: NodeContext) => Promise<StateUpdate>

/** The steps of the pipeline graph. */
export interface AgentNodes {
  analyze: AgentNode
  execute: AgentNode
  verify: AgentNode
  humanIntervention: AgentNode
  completionCheck: AgentNode
  finalize: AgentNode
  handleError: AgentNode
  reflect: AgentNode
}

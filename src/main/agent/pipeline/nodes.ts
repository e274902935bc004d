/*
 * Declares the contract between the pipeline graph and the work done at its steps. The current
 * state and the collaborators come in as arguments on each call, so an implementation needs no
 * fields for them. What a step returns is a partial state, and a key left out of it stands for no
 * change.
 */
import type { LLMProvider } from '../../models/request/types'
import type { HumanDecisionManager } from '../task/decisions'
import type { AgentState } from '../task/state'
import type { StreamingManager } from '../task/stream'
import type { TaskToolRegistry } from '../task/registryView'

type Update = Promise<Partial<AgentState>>

/** The steps of the pipeline graph. Each answers only what it changed; the graph merges it into the state. */
export interface AgentNodes {
  analyze(
    state: AgentState,
    llmProvider: LLMProvider,
    stream: StreamingManager,
    decisionMgr: HumanDecisionManager,
    signal: AbortSignal,
  ): Update
  /**
   * Besides the signal that analyze gets too, this step receives the tool registry, which no other
   * step is handed.
   */
  execute(
    state: AgentState,
    llmProvider: LLMProvider,
    toolRegistry: TaskToolRegistry,
    stream: StreamingManager,
    decisionMgr: HumanDecisionManager,
    signal: AbortSignal,
    searchEnabled?: boolean,
  ): Update
  verify(
    state: AgentState,
    stream: StreamingManager,
    decisionMgr: HumanDecisionManager,
    llmProvider: LLMProvider,
  ): Update
  humanIntervention(state: AgentState, stream: StreamingManager, decisionMgr: HumanDecisionManager): Update
  completionCheck(state: AgentState, stream: StreamingManager): Update
  finalize(state: AgentState, stream: StreamingManager): Update
  handleError(state: AgentState, stream: StreamingManager): Update
  reflect(state: AgentState, stream: StreamingManager, llmProvider: LLMProvider): Update
}

import type { AgentState } from '../task/state/AgentState'

export type NodeName =
  | 'analyze'
  | 'execute'
  | 'verify'
  | 'human_intervention'
  | 'completion_check'
  | 'finalize'
  | 'reflect'
  | 'handleError'

export type Next = NodeName | 'end'

/** Returns the next node after each node of the pipeline. */
export const routes = {
  start: ({ startNode }: AgentState): Next => startNode,

  analyze(state: AgentState): Next {
    return state.error ? 'handleError' : 'execute'
  },

  execute(state: AgentState): Next {
    if (state.error) return 'handleError'
    return state.humanInterventionAction === 'abort' ? 'finalize' : 'verify'
  },

  verify(state: AgentState): Next {
    if (state.error) return 'handleError'
    if (state.requirements.length === 0) return 'completion_check'
    if (!hasRequirementLeft(state)) return 'finalize'
    if (state.requirementVerified) return 'execute'
    return state.requirementRetryCount < state.maxRequirementRetries ? 'execute' : 'human_intervention'
  },

  human_intervention(state: AgentState): Next {
    if (state.error) return 'handleError'
    const action = state.humanInterventionAction
    if (action === 'retry' || action === 'guide') return 'execute'
    return action === 'skip' && hasRequirementLeft(state) ? 'execute' : 'finalize'
  },

  completion_check(state: AgentState): Next {
    if (state.error) return 'handleError'
    return state.status === 'executing' ? 'execute' : 'finalize'
  },

  finalize: (): Next => 'reflect',

  reflect: (): Next => 'end',
  handleError: (): Next => 'end',
}

export function hasRequirementLeft(state: AgentState): boolean {
  return state.currentRequirementIndex < state.requirements.length
}

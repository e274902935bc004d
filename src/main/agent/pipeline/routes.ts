import { type AgentState, maxRequirementRetries } from '../task/state/AgentState'

export type NodeName =
  'analyze' | 'execute' | 'verify' | 'human_intervention' | 'completion_check' | 'finalize' | 'reflect'

export type Next = NodeName | 'end'

/** Returns the next node after each node of the pipeline. */
export const routes = {
  start: ({ startNode }: AgentState): Next => startNode,

  analyze: (): Next => 'execute',

  execute: ({ humanInterventionAction: action }: AgentState): Next =>
    action === 'abort' ? 'finalize' : 'verify',

  verify(state: AgentState): Next {
    if (state.requirements.length === 0) return 'completion_check'
    if (!hasRequirementLeft(state)) return 'finalize'
    if (state.requirementVerified) return 'execute'
    return state.requirementRetryCount < maxRequirementRetries ? 'execute' : 'human_intervention'
  },

  human_intervention(state: AgentState): Next {
    const action = state.humanInterventionAction
    if (action === 'retry' || action === 'guide') return 'execute'
    return action === 'skip' && hasRequirementLeft(state) ? 'execute' : 'finalize'
  },

  completion_check: ({ mustRepair }: AgentState): Next => (mustRepair ? 'execute' : 'finalize'),

  finalize: (): Next => 'reflect',

  reflect: (): Next => 'end',
}

export function hasRequirementLeft(state: AgentState): boolean {
  return state.currentRequirementIndex < state.requirements.length
}

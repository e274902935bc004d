/*
 * Decides from the state alone where the pipeline goes next, including the loops back to execute
 * for remaining requirements and for repairs.
 */
import { type AgentState, hasSuccessor } from '../task/state/AgentState'
import { hasRequirementLeft } from '../task/state/changeRequirement'

export type NodeName = 'analyze' | 'execute' | 'verify' | 'completion_check' | 'finalize' | 'reflect'

export type Next = NodeName | 'end'

/** Returns the next node after each node of the pipeline. */
export const routes = {
  start: ({ startNode }: AgentState): Next => startNode,

  analyze: (): Next => 'execute',

  execute(state: AgentState): Next {
    // Checked first, so an abort skips the remaining requirements as well as verify and
    // completion_check.
    if (state.humanInterventionAction === 'abort') return 'finalize'
    return hasRequirementLeft(state) ? 'execute' : 'verify'
  },

  verify: (): Next => 'completion_check',

  completion_check: ({ mustRepair }: AgentState): Next => (mustRepair ? 'execute' : 'finalize'),

  finalize: (state: AgentState): Next => (hasSuccessor(state) ? 'end' : 'reflect'),

  reflect: (): Next => 'end',
}

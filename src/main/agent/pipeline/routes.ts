import type { AgentState } from '../task/state/AgentState'
import { isActionTask } from '../work/evidence'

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

/** Where the pipeline goes after each of its steps: the first rule that fits decides. */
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
    if (tooManyEvaluations(state)) return 'human_intervention'
    if (state.requirements.length === 0) return 'completion_check'
    if (!hasRequirementLeft(state)) return 'finalize'
    if (state.needsHumanIntervention) return 'human_intervention'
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
    const isDone = state.completedByLLM || (state.verifiedDone && !isActionTask(state))
    return state.status === 'executing' && !isDone ? 'execute' : 'finalize'
  },

  finalize: (): Next => 'reflect',

  reflect: (): Next => 'end',
  handleError: (): Next => 'end',
}

/** Why a task whose model keeps judging itself goes to the user; nothing while it may go on. */
export function tooManyEvaluations(state: AgentState): string | undefined {
  const { consecutiveEvalNo: no, consecutiveEvalYes: yes } = state
  if (no >= state.maxConsecutiveEvalNo) return `🛑 连续 ${no} 次自我评估未通过，已超出阈值，转入人工干预`
  if (yes >= state.maxConsecutiveEvalYes)
    return `🛑 连续 ${yes} 次自我评估「完成」仍无法真正收口，已超出阈值，转入人工干预`
  return undefined
}

export function hasRequirementLeft(state: AgentState): boolean {
  return state.currentRequirementIndex < state.requirements.length
}

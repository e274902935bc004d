import type { AgentNode } from '../task/nodes'
import { hasRequirementLeft } from '../task/state/changeRequirement'
import { executePlan } from './executePlan'
import { executeRequirement } from './executeRequirement'

/** Works on the next requirement. If none is left or the goal wasn't split, works on the whole goal. */
export const nodeExecute: AgentNode = async (state, context) => {
  try {
    return await (hasRequirementLeft(state)
      ? executeRequirement(state, context)
      : executePlan(state, context))
  } catch (error) {
    if (!context.signal.aborted) throw error
    return {}
  }
}

import type { AgentNode } from '../task/nodes'
import { executePlan } from './executePlan'
import { executeRequirement } from './executeRequirement'

/** Works on the next requirement, or on the whole goal if it has none. */
export const nodeExecute: AgentNode = async (state, context) => {
  try {
    return await (state.requirements.length > 0
      ? executeRequirement(state, context)
      : executePlan(state, context))
  } catch (error) {
    if (!context.signal.aborted) throw error
    return {}
  }
}

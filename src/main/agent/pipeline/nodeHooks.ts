import type { PlanStep, Requirement } from '../../../shared/agent/work'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import { actionsOf } from '../work/evidence'
import { hasRequirementLeft } from './routes'

// What the graph adds before a node runs or after it: decisions on plain data.

/** What verify returns without looking, when the current requirement has nothing to be judged. */
export function skipVerify(state: AgentState): StateUpdate | undefined {
  if (state.requirements.length === 0) return undefined
  // The last requirement was passed over, but what the others have changed is to be checked.
  if (!hasRequirementLeft(state)) return undefined
  const { requirementExecuted: ran, requirementVerified: accepted } = state
  // Execute passed over a requirement: the index already names the next one, which never ran.
  if (ran && accepted) return { requirementExecuted: false, requirementRetryCount: 0 }
  // A failed run that is to be tried again.
  return ran || accepted ? undefined : {}
}

/**
 * A model that was told what the checks have found, and has changed nothing since, has the last word: the requirement counts
 * as done, and the end of the task names what still fails.
 */
export function heedLastWord(state: AgentState, update: StateUpdate): StateUpdate {
  const { requirementRetryCount: retries, currentRequirementIndex: at, toolExecutions, callsWhenTold } = state
  const isRejected = update.requirementVerified === false && retries > 0
  if (!isRejected || actionsOf(toolExecutions.slice(callsWhenTold)).length > 0) return update
  return {
    ...update,
    requirements: changeRequirement(update.requirements ?? state.requirements, at, { status: 'done' }),
    currentRequirementIndex: at + 1,
    requirementVerified: true,
    requirementExecuted: false,
    requirementRetryCount: 0,
  }
}

/** The plan holds one step for each step of a requirement, or one for a requirement without any. */
export function planAfterRequirements(plan: PlanStep[], requirements: Requirement[]): PlanStep[] {
  const owners = requirements.flatMap((owner) =>
    Array.from({ length: owner.steps?.length || 1 }, () => owner),
  )
  return plan.map((step, index) => {
    const status = owners[index]?.status
    return status === 'done' || status === 'failed' ? { ...step, status } : step
  })
}

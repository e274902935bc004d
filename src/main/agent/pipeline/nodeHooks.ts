import type { PlanStep, Requirement } from '../../../shared/agent/work'
import type { AgentState, StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import { hasRequirementLeft } from './routes'

// Decisions that the graph makes before and after the verify node, as pure functions.

/** Returns the result of the verify node if there is nothing to verify; undefined if it must run. */
export function skipVerify(state: AgentState): StateUpdate | undefined {
  if (state.requirements.length === 0) return undefined
  // After the last requirement, the changes of all requirements are verified, even if the last one was skipped.
  if (!hasRequirementLeft(state)) return undefined
  const { requirementExecuted: ran, requirementVerified: accepted } = state
  // The requirement was skipped: the index already points to the next one, which hasn't run yet.
  if (ran && accepted) return { requirementExecuted: false, requirementRetryCount: 0 }
  // If neither flag is set, the run has failed and will be repeated.
  return ran || accepted ? undefined : {}
}

/**
 * If the model was told about failed checks and closes the requirement again without a change, its decision stands: the
 * requirement counts as done, and the final result mentions the failures.
 */
export function acceptUnchanged(state: AgentState, update: StateUpdate): StateUpdate {
  const { requirementRetryCount: retries, currentRequirementIndex: at } = state
  const isRejected = update.requirementVerified === false && retries > 0
  if (!isRejected || !update.isReportKnown) return update
  return {
    ...update,
    requirements: changeRequirement(update.requirements ?? state.requirements, at, { status: 'done' }),
    currentRequirementIndex: at + 1,
    requirementVerified: true,
    requirementExecuted: false,
    requirementRetryCount: 0,
  }
}

/**
 * Returns the plan with the status of its requirements. It has one step for each step of a requirement, or one for a
 * requirement without steps.
 */
export function planAfterRequirements(plan: PlanStep[], requirements: Requirement[]): PlanStep[] {
  const owners = requirements.flatMap((owner) =>
    Array.from({ length: owner.steps?.length || 1 }, () => owner),
  )
  return plan.map((step, index) => {
    const { status, missingFiles } = owners[index] ?? {}
    const isDone = status === 'done' && !missingFiles
    return isDone || status === 'failed' ? { ...step, status } : step
  })
}

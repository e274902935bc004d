import type { PlanStep, Requirement } from '../../../shared/agent/work'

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

import type { PlanStep, Requirement } from '../../../shared/agent/work'

/** Builds a plan with one step for each step of a requirement, or a single one for a requirement without steps. */
export function buildPlanFromRequirements(requirements: Requirement[]): PlanStep[] {
  return requirements.flatMap(({ priority, title, description, steps = [] }): PlanStep[] =>
    steps.length > 0
      ? steps.map(({ action, verification }) => ({
          description: `[${priority}] ${title} · ${action}`,
          status: 'pending',
          ...(verification && { verification }),
        }))
      : [{ description: `[${priority}] ${title}：${description}`, status: 'pending' }],
  )
}

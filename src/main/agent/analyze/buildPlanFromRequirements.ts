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

/** Returns the steps of a plan with a single requirement, which the user sees in place of the requirement. */
export const shownSteps = (requirements: Requirement[]): NonNullable<Requirement['steps']> =>
  requirements.length === 1 ? (requirements[0]?.steps ?? []) : []

/** Lists a plan as the user sees it. */
export function planLines(requirements: Requirement[]): string {
  const steps = shownSteps(requirements).map(({ action }) => action)
  const parts = steps.length > 0 ? steps : requirements.map(({ title }) => title)
  return parts.map((part, at) => `${at + 1}. ${part}`).join('\n')
}

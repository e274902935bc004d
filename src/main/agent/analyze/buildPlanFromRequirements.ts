import type { PlanStep, Requirement } from '../../../shared/agent/work'

/** One step of the plan for each step of a requirement, or one for a requirement without any. */
export function buildPlanFromRequirements(requirements: Requirement[]): PlanStep[] {
  return requirements.flatMap(({ priority, title, description, steps = [] }): PlanStep[] =>
    steps.length > 0
      ? steps.map(({ action, verification, targetFiles }) => ({
          description: `[${priority}] ${title} · ${action}`,
          status: 'pending',
          actions: [action],
          ...(verification && { verification }),
          ...(targetFiles && { targetFiles }),
        }))
      : [{ description: `[${priority}] ${title}：${description}`, status: 'pending' }],
  )
}

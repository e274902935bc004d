import type { Requirement } from '../../../../shared/agent/work'
import type { AgentState } from './AgentState'

export const hasRequirementLeft = ({ requirements, currentRequirementIndex }: AgentState): boolean =>
  currentRequirementIndex < requirements.length

/** Returns a copy of the requirements in which one is changed. */
export function changeRequirement(
  requirements: Requirement[],
  at: number,
  change: Partial<Requirement>,
): Requirement[] {
  return requirements.map((requirement, index) =>
    index === at ? { ...requirement, ...change } : requirement,
  )
}

import type { Requirement } from '../../../../shared/agent/work'

/** The requirements with a change to the one at a position. */
export function changeRequirement(
  requirements: Requirement[],
  at: number,
  change: Partial<Requirement>,
): Requirement[] {
  return requirements.map((requirement, index) =>
    index === at ? { ...requirement, ...change } : requirement,
  )
}

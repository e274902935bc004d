import type { Requirement } from '../../../shared/agent/work'

/** What the model is told of the requirement that it is to work on; `place` is "2/5". */
export function requirementOrder({ title, description, steps = [] }: Requirement, place: string): string {
  const lines = [
    `【当前需求 ${place}】${title}`,
    description,
    ...stepLines(steps),
    place === '1/1' ? '' : '只做这一个需求，其余的会依次进行。',
  ]
  return lines.filter(Boolean).join('\n')
}

export function stepLines(steps: NonNullable<Requirement['steps']>): string[] {
  return steps.map(
    ({ action, verification }, at) =>
      `${at + 1}. ${action}${verification ? `（验收：${verification}）` : ''}`,
  )
}

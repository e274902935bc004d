import type { Requirement } from '../../../shared/agent/work'

/** Describes the current requirement for the model. `place` is its number and the total, as in "2/5". */
export function requirementPrompt({ title, description, steps = [] }: Requirement, place: string): string {
  const lines = [`【当前需求 ${place}】${title}`, description, ...stepLines(steps), scopeNote(place)]
  return lines.filter(Boolean).join('\n')
}

/** The answer to the last requirement is shown to the user as the answer to the whole goal. */
function scopeNote(place: string): string {
  const [at, count] = place.split('/')
  if (count === '1') return ''
  return at === count
    ? '这是最后一个需求：收尾时总结整个任务的结果，不只是这一个需求的。'
    : '只做这一个需求，其余的会依次进行。'
}

export function stepLines(steps: NonNullable<Requirement['steps']>): string[] {
  return steps.map(
    ({ action, verification }, at) =>
      `${at + 1}. ${action}${verification ? `（验收：${verification}）` : ''}`,
  )
}

import type { TurnEnding } from '../../../shared/agent/ending'

interface RoleEnd {
  name: string
  ending: TurnEnding
}

/**
 * Combines the endings of the roles. The team has succeeded only if every role has; otherwise the result names the
 * roles that haven't, with their reasons.
 */
export function teamEnding(ends: readonly RoleEnd[]): TurnEnding {
  const waiting = ends.flatMap(({ name, ending }) =>
    ending.kind === 'waiting' ? [`${name}：${ending.need}`] : [],
  )
  if (waiting.length > 0) return { kind: 'waiting', need: waiting.join('\n') }
  const reasons = ends.flatMap(({ name, ending }) =>
    ending.kind === 'unfinished' ? ending.reasons.map((reason) => `${name}：${reason}`) : [],
  )
  if (reasons.length > 0) return { kind: 'unfinished', reasons }
  return ends.some(({ ending }) => ending.kind === 'done') ? { kind: 'done' } : { kind: 'answered' }
}

import type { Requirement } from './work'

/** A requirement's weight, as the user reads it. */
export const priorityNames: Record<Requirement['priority'], string> = {
  high: '重要',
  medium: '一般',
  low: '次要',
}

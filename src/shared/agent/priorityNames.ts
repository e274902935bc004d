import type { Requirement } from './work'

/** The labels of a requirement's priority. */
export const priorityNames: Record<Requirement['priority'], string> = {
  high: '重要',
  medium: '一般',
  low: '次要',
}

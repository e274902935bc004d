import type { Stats } from 'node:fs'
import type { ToolContext } from './types'

/** The clock of file times runs behind by so much. */
const clockTickMs = 20

/** Whether a file came into being while one of the task's own calls ran. */
export function isMadeByTask(
  { birthtimeMs }: Stats,
  { earlierCalls = [] }: Pick<ToolContext, 'earlierCalls'>,
) {
  return earlierCalls.some(
    ({ timestamp, duration }) => birthtimeMs > timestamp - clockTickMs && birthtimeMs <= timestamp + duration,
  )
}

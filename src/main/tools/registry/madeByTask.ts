import type { Stats } from 'node:fs'
import type { ToolContext } from './types'

/** The clock of file times runs behind by so much. */
const clockTickMs = 20

/** Tells of a file or folder whether one of the task's own calls has made it. */
export function madeByTask({ earlierCalls = [] }: Pick<ToolContext, 'earlierCalls'>) {
  const isNew = new Map<string, boolean>()
  for (const { changedFiles = [], addedFiles, beforeContent } of earlierCalls)
    for (const path of changedFiles)
      if (!isNew.has(path)) isNew.set(path, beforeContent === null || addedFiles?.includes(path) === true)
  // Most programs write a changed file anew, so its birth says nothing once a call is known to have changed it.
  return (path: string, { birthtimeMs }: Stats): boolean =>
    isNew.get(path) ??
    earlierCalls.some(
      ({ timestamp, duration }) =>
        birthtimeMs > timestamp - clockTickMs && birthtimeMs <= timestamp + duration,
    )
}

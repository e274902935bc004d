import type { Stats } from 'node:fs'
import type { ToolContext } from './types'

/** File times can be earlier than the time of the call by this much. */
const clockTickMs = 20

/** Returns a function that checks whether a file or folder was created by one of the task's own calls. */
export function createdByTask({ earlierCalls = [] }: Pick<ToolContext, 'earlierCalls'>) {
  const isNew = new Map<string, boolean>()
  for (const { changedFiles = [], addedFiles, beforeContent } of earlierCalls)
    for (const path of changedFiles)
      if (!isNew.has(path)) isNew.set(path, beforeContent === null || addedFiles?.includes(path) === true)
  // Only used for files that no call is known to have changed: most programs replace a file when they change it,
  // which resets its creation time.
  return (path: string, { birthtimeMs }: Stats): boolean =>
    isNew.get(path) ??
    earlierCalls.some(
      ({ timestamp, duration }) =>
        birthtimeMs > timestamp - clockTickMs && birthtimeMs <= timestamp + duration,
    )
}

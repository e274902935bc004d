import { pageTaskId } from '../../system/taskContext'

const aborts = new Map<string, () => void>()

/** Keeps the function that ends the step which the task is carrying out; none given removes it. */
export function registerStepAbort(taskId: string, abort?: () => void): void {
  if (abort) aborts.set(taskId, abort)
  else aborts.delete(taskId)
}

/** Ends the running step of the task or of one that runs inside it. False when there is none. */
export function triggerStepAbort(taskId: string): boolean {
  const found = [...aborts].filter(([id]) => id === taskId || pageTaskId(id) === taskId)
  for (const [, abort] of found) abort()
  return found.length > 0
}

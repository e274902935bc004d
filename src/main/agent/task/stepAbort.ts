import type { Unsubscribe } from '../../../shared/result'
import { HeldByTasks } from './heldByTasks'

const aborts = new HeldByTasks<() => void>()

/** Keeps the function that ends the step which the task is carrying out. */
export function registerStepAbort(taskId: string, abort: () => void): Unsubscribe {
  return aborts.hold(taskId, abort)
}

/** Ends the running step of the task or of one that runs inside it. */
export function triggerStepAbort(taskId: string): void {
  for (const abort of aborts.of(taskId)) abort()
}

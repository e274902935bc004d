import type { TaskResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import { executeTaskWithSettle, inSlot, SlotRefusal } from '../run/executeTask'
import type { TaskRun } from '../task/TaskRun'

/** Has a single agent carry out a request. */
export const runAgent = (run: TaskRun) => inSlot(run, () => workAlone(run)).catch(asRefusal)

export async function workAlone(run: TaskRun): Promise<{ success: true; data: TaskResult } | Failure> {
  const result = await executeTaskWithSettle(run)
  return result.error ? failure(result.error) : { success: true, data: result }
}

/** By `slotRefused` the page knows that it may ask again. */
export function asRefusal(error: unknown): Failure & { slotRefused?: true } {
  if (!(error instanceof SlotRefusal)) throw error
  return { ...failure(error), ...(error.isFull && { slotRefused: true }) }
}

import type { TaskResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import { executeTaskWithSettle, inSlot, SlotRefusal } from '../run/executeTask'
import type { TaskRun } from '../task/TaskRun'

/** Carries out a request with a single agent. */
export const runAgent = (run: TaskRun) => inSlot(run, () => runSingleAgent(run)).catch(asRefusal)

export async function runSingleAgent(run: TaskRun): Promise<{ success: true; data: TaskResult } | Failure> {
  const result = await executeTaskWithSettle(run)
  return result.error ? failure(result.error) : { success: true, data: result }
}

/** Converts a refused slot into a result. `slotRefused` tells the page that it can try again later. */
export function asRefusal(error: unknown): Failure & { slotRefused?: true } {
  if (!(error instanceof SlotRefusal)) throw error
  return { ...failure(error), ...(error.isFull && { slotRefused: true }) }
}

import type { TaskResult } from '../../../shared/agent/requests'
import { failure } from '../../../shared/result'
import { executeTaskWithSettle } from '../run/executeTask'
import type { TaskRun } from '../task/TaskRun'

type Answer = { success: true; data: TaskResult } | { success: false; error: string; slotRefused?: true }

/** Has a single agent carry out a request. */
export async function runAgent(run: TaskRun): Promise<Answer> {
  let result: TaskResult
  try {
    result = await executeTaskWithSettle(run)
  } catch (refusal) {
    return { ...failure(refusal), slotRefused: true }
  }
  return result.error ? { success: false, error: result.error } : { success: true, data: result }
}

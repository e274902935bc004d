import { inParallel } from '../../../shared/inParallel'
import { registerStepAbort } from '../task/runningTasks'
import type { CallEnvironment, PreparedCall } from './PreparedCall'
import { type CallOutcome, runCall } from './runCall'

const MAX_PARALLEL_TOOL_CALLS = 4

/**
 * Runs calls in parallel. The result contains no outcome for calls that were aborted by a stop, or hadn't started when
 * the user skipped the step.
 */
export async function runStage(
  calls: PreparedCall[],
  env: CallEnvironment,
): Promise<Map<PreparedCall, CallOutcome>> {
  const { task, signal } = env
  const outcomes = new Map<PreparedCall, CallOutcome>()
  const skip = new AbortController()
  const stepSignal = AbortSignal.any([signal, skip.signal])
  registerStepAbort(task.taskId, () => skip.abort())
  try {
    await inParallel(calls, MAX_PARALLEL_TOOL_CALLS, async (call) => {
      if (stepSignal.aborted) return
      const outcome = await runCall(call, env, stepSignal)
      if (outcome) outcomes.set(call, outcome)
    })
  } finally {
    registerStepAbort(task.taskId)
  }
  return outcomes
}

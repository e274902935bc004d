import type { TaskResult } from '../../../shared/agent/taskResult'
import { messageOf } from '../../../shared/result'
import { SlotRefusedError } from '../../cloud/client/taskSlots'
import { explainFailure, reportOfFailure } from '../task/failure'
import { untilStopped } from '../../base/processes/untilStopped'
import { runGoal } from './runGoal'
import type { TaskRun } from '../task/TaskRun'

const defaultTimeoutMs = 1_800_000
const maxTimerMs = 2_147_483_647
/** How long a stopped task waits for a node that ignores the stop. */
const stopGraceMs = 15_000

/** Thrown when the task can't start because it gets no slot. */
export class SlotRefusal extends Error {
  /** Whether all slots are taken, so that a later attempt may succeed. */
  readonly isFull: boolean

  constructor(reason: unknown) {
    super(messageOf(reason))
    this.isFull = reason instanceof SlotRefusedError
  }
}

/** Runs `work` while the task holds a slot. Throws a `SlotRefusal` if it gets none. */
export async function inSlot<Answer>(
  { task: { taskId, signal }, services: { slots } }: TaskRun,
  work: () => Promise<Answer>,
): Promise<Answer> {
  if (signal.aborted) return work()
  const slot = slots.acquire(taskId).catch((refusal: unknown) => {
    throw new SlotRefusal(refusal)
  })
  await untilStopped(slot, signal)
  try {
    return await work()
  } finally {
    const isHeld = await slot.then(
      () => true,
      () => false, // rejected after the stop
    )
    if (isHeld) await slots.release(taskId)
  }
}

/** Runs a task and reports it to the cloud service for accounting. */
export async function executeTaskWithSettle(run: TaskRun): Promise<TaskResult> {
  const { task, title = task.request.goal, services } = run
  if (task.signal.aborted) return executeTask(run)
  const result = await executeTask(run)
  await services.slots.settle(task.taskId, title).catch((error: unknown) => {
    console.warn(`[settleAgentTask] 失败 taskId=${task.taskId}: ${messageOf(error)}`)
  })
  return result
}

/** Runs a task within its time limit. Never throws: errors become the task's result. */
export async function executeTask(run: TaskRun): Promise<TaskResult> {
  const { task } = run
  const { outcome, signal } = task
  if (signal.aborted) return outcome.result()
  const timeoutMs = taskTimeoutMs()
  const cancelLimit = task.clock.limit(timeoutMs, () => {
    outcome.report({
      kind: 'error',
      cause: `⏱️ 任务超过了 ${Math.ceil(timeoutMs / 60_000)} 分钟的时间上限，已停止`,
    })
    task.cancel()
  })
  try {
    return outcome.result(await untilStopped(runGoal(run), signal, stopGraceMs))
  } catch (error) {
    fail(run, error)
    return outcome.result()
  } finally {
    cancelLimit()
  }
}

function fail({ task: { taskId, outcome }, services }: TaskRun, error: unknown): void {
  if (outcome.isKnown) return console.warn(`[Engine] 任务 ${taskId} 结束后的步骤失败:`, error)
  services.reportError(reportOfFailure(taskId, error))
  outcome.report({ kind: 'error', cause: explainFailure(error) })
}

function taskTimeoutMs(): number {
  const wanted = Number(process.env.QUORVEL_TASK_TIMEOUT_MS)
  return wanted > 0 ? Math.min(wanted, maxTimerMs) : defaultTimeoutMs
}

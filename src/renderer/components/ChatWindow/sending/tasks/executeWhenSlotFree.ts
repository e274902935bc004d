import type { TaskRequest } from '../../../../../shared/agent/taskRequest'
import type { AgentApi } from '../../../../../shared/hostApi/agent'
import { onTaskEnd } from '../../../../stores/tasks/onTaskEnd'
import { isTaskRunning, taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'

const MAX_WAIT_MS = 3_600_000
const RETRY_MS = 15_000

type Answer = Awaited<ReturnType<AgentApi['execute' | 'teamExecute']>>

/**
 * Executes a task, and retries while too many other tasks are running. Returns undefined if it was stopped meanwhile.
 */
export async function executeWhenSlotFree(
  request: TaskRequest,
  execute: (request: TaskRequest) => Promise<Answer>,
): Promise<Answer | undefined> {
  const { taskId } = request
  const latest = Date.now() + MAX_WAIT_MS
  while (isTaskRunning(taskId)) {
    const answer = await execute(request)
    if (answer.success || !answer.slotRefused || Date.now() > latest) return answer
    showWaitingStatus(taskId)
    await taskEndOrTimeout()
  }
  return undefined
}

/** Resolves when a task ends, or after some time, because other programs can use up the task slots, too. */
const taskEndOrTimeout = () =>
  new Promise<void>((resolve) => {
    const goOn = () => {
      clearTimeout(timer)
      stopListening()
      resolve()
    }
    const timer = setTimeout(goOn, RETRY_MS)
    const stopListening = onTaskEnd(goOn)
  })

function showWaitingStatus(taskId: string): void {
  const data = { status: taskById(taskId)!.status, message: '同时运行的任务已满，有空位时自动开始' }
  useTaskStore.getState().applyEvents([{ type: 'status_change', taskId, data }])
}

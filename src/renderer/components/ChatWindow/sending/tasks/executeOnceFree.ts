/*
 * Executes a task and repeats the request for as long as it is refused for lack of a slot. Between
 * attempts the task shows a waiting message, until another task ends or 15 seconds have passed.
 * Stopping the task ends the loop before the next attempt.
 */
import type { TaskRequest } from '../../../../../shared/agent/taskRequest'
import type { AgentApi } from '../../../../../shared/hostApi/agent'
import { onTaskEnd } from '../../../../stores/tasks/onTaskEnd'
import { isTaskRunning, taskById, useTaskStore } from '../../../../stores/tasks/useTaskStore'

const WITHIN_MS = 3_600_000
const ASK_AGAIN_MS = 15_000

type Answer = Awaited<ReturnType<AgentApi['execute' | 'teamExecute']>>

/** Has a task wait while others take all the room. Nothing when it was stopped meanwhile. */
export async function executeOnceFree(
  request: TaskRequest,
  execute: (request: TaskRequest) => Promise<Answer>,
): Promise<Answer | undefined> {
  const { taskId } = request
  const latest = Date.now() + WITHIN_MS
  while (isTaskRunning(taskId)) {
    const answer = await execute(request)
    // The deadline counts only after a refusal, so the caller then gets that refusal as the
    // answer. Other failures are returned at once.
    if (answer.success || !answer.slotRefused || Date.now() > latest) return answer
    tellWaiting(taskId)
    await anyTaskEnds()
  }
  return undefined
}

/** Or some time has passed: other programs may take room, too. */
const anyTaskEnds = () =>
  new Promise<void>((resolve) => {
    const goOn = () => {
      clearTimeout(timer)
      stopListening()
      resolve()
    }
    const timer = setTimeout(goOn, ASK_AGAIN_MS)
    const stopListening = onTaskEnd(goOn)
  })

function tellWaiting(taskId: string): void {
  const data = { status: taskById(taskId)!.status, message: '同时运行的任务已满，有空位时自动开始' }
  useTaskStore.getState().applyEvents([{ type: 'status_change', taskId, data }])
}

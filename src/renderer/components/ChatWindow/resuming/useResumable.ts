import { useEffect } from 'react'
import { hasFailedOrStopped, isOver } from '../../../stores/tasks/agentTask'
import { checkpointStore, type ListedCheckpoint, useCheckpoint } from '../../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { canAskModel } from '../sending/canAskModel'
import { runTask } from '../sending/tasks/runTask'
import { useRun } from '../sending/useRun'

/** Returns the conversation's unfinished task if it can be resumed and nothing else is running there. */
export function useResumable(conversationId: string): ListedCheckpoint | undefined {
  const isIdle = useRun(conversationId) === undefined
  const checkpoint = useCheckpoint(conversationId)
  // A finished task's checkpoint is deleted shortly after its end. A question is answered by a message instead.
  const isFinished = useTaskStore(({ tasks }) =>
    tasks.some((task) => task.id === checkpoint?.taskId && isOver(task) && !hasFailedOrStopped(task)),
  )
  useEffect(() => {
    if (isIdle && conversationId) void checkpointStore.refresh(conversationId)
  }, [conversationId, isIdle])
  return isIdle && !isFinished ? checkpoint : undefined
}

export async function resumeFromCheckpoint(conversationId: string, id: string): Promise<void> {
  if (!(await canAskModel(conversationId))) return
  const checkpoint = await checkpointStore.get(id)
  if (checkpoint) await runTask(conversationId, { goal: '恢复未完成任务', checkpoint })
}

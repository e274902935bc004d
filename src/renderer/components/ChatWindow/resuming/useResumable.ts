import { useEffect } from 'react'
import { hasFailedOrStopped, isOver } from '../../../stores/tasks/agentTask'
import { checkpointStore, type ListedCheckpoint, useCheckpoint } from '../../../stores/tasks/checkpointStore'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { mayAsk } from '../sending/mayAsk'
import { runTask } from '../sending/tasks/runTask'
import { useRun } from '../sending/useRun'

/** The task of a conversation that was left unfinished and can go on, while nothing else runs there. */
export function useResumable(conversationId: string): ListedCheckpoint | undefined {
  const isResting = useRun(conversationId) === undefined
  const checkpoint = useCheckpoint(conversationId)
  // The snapshot of a finished task goes a moment after its end, and an open question is answered by a message.
  const isFinished = useTaskStore(({ tasks }) =>
    tasks.some((task) => task.id === checkpoint?.taskId && isOver(task) && !hasFailedOrStopped(task)),
  )
  useEffect(() => {
    if (isResting && conversationId) void checkpointStore.look(conversationId)
  }, [conversationId, isResting])
  return isResting && !isFinished ? checkpoint : undefined
}

export async function resumeFromCheckpoint(conversationId: string, id: string): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const checkpoint = await checkpointStore.get(id)
  if (checkpoint) await runTask(conversationId, { goal: '恢复未完成任务', checkpoint })
}

import { onlyGoesOn } from '../../../../../shared/agent/onlyGoesOn'
import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { taskIdOf, type ConversationPart } from '../../../../../shared/conversation'
import { checkpointStore } from '../../../../stores/tasks/checkpointStore'

/** Whoever says to go on means the task that has just been left unfinished. */
export async function taskToGoOnWith(
  { id, messages }: ConversationPart,
  said: string,
): Promise<TaskCheckpoint | undefined> {
  const last = messages.at(-1)
  if (!last || !onlyGoesOn(said)) return undefined
  const checkpoint = await checkpointStore.get(id)
  return checkpoint && checkpoint.taskId === taskIdOf(last) ? checkpoint : undefined
}

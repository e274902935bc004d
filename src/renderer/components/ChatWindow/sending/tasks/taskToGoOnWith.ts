import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { taskIdOf, type ConversationPart } from '../../../../../shared/conversation'
import { onlyGoesOn } from '../../../../../shared/goals/onlyGoesOn'
import { isLeftOpen, type AgentTask } from '../../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../../stores/tasks/checkpointStore'
import { taskById } from '../../../../stores/tasks/useTaskStore'

/** Whoever says to go on means the task that has just been left unfinished. */
export async function taskToGoOnWith(
  { id, messages }: ConversationPart,
  said: string,
): Promise<{ checkpoint: TaskCheckpoint } | Pick<AgentTask, 'goal' | 'roleIds'> | undefined> {
  const last = messages.at(-1)
  if (!last || !onlyGoesOn(said)) return undefined
  const task = taskById(taskIdOf(last))
  // A team keeps no record of how far it has come: it begins anew, on what lies in the folder.
  if (task?.roleIds && isLeftOpen(task)) return { goal: task.goal, roleIds: task.roleIds }
  const checkpoint = await checkpointStore.get(id)
  return checkpoint && checkpoint.taskId === taskIdOf(last) ? { checkpoint } : undefined
}

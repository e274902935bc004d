import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { taskIdOf, type ConversationPart } from '../../../../../shared/conversation'
import { hasFailedOrStopped, type AgentTask } from '../../../../stores/tasks/agentTask'
import { checkpointStore } from '../../../../stores/tasks/checkpointStore'
import { taskById } from '../../../../stores/tasks/useTaskStore'

/** The label of the button that takes up an unfinished task: it may be typed, too. */
const resumeLabel = /^(?:继续(?:任务)?|continue)[\s。.!！]*$/i

/**
 * The task that a message takes up: whatever it says, it replies to one that waits for the user. One that was left
 * unfinished goes on only by its button, or by the button's label. Any other message begins a new task.
 */
export async function taskToGoOnWith(
  { id, messages }: ConversationPart,
  said: string,
): Promise<{ checkpoint: TaskCheckpoint; reply?: string } | Pick<AgentTask, 'goal' | 'roleIds'> | undefined> {
  const last = messages.at(-1)
  const task = last && taskById(taskIdOf(last))
  const isReply = task?.ending?.kind === 'waiting'
  if (!last || !(isReply || resumeLabel.test(said.trim()))) return undefined
  // A team keeps no record of how far it has come: it begins anew, on what lies in the folder.
  if (task?.roleIds && (isReply || hasFailedOrStopped(task))) {
    const { goal, roleIds } = task
    return { goal: isReply ? `${goal}\n\n（补充：${said}）` : goal, roleIds }
  }
  const checkpoint = await checkpointStore.latestOf(id)
  if (!checkpoint || (isReply && checkpoint.taskId !== taskIdOf(last))) return undefined
  return isReply ? { checkpoint, reply: said } : { checkpoint }
}

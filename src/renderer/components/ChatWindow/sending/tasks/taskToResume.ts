import type { TaskCheckpoint } from '../../../../../shared/agent/records'
import { taskIdOf, type ConversationPart } from '../../../../../shared/conversation'
import { checkpointStore } from '../../../../stores/tasks/checkpointStore'
import { taskById } from '../../../../stores/tasks/useTaskStore'

/** The label of the button that resumes an unfinished task. Users may also type it. */
const resumeLabel = /^(?:继续(?:任务)?|continue)[\s。.!！]*$/i

/**
 * Returns the task that a message continues, of a team or a single agent. If the last task waits for the user, any
 * message is the reply to it. An unfinished task is resumed only by the button or its label. Other messages start a new
 * task.
 */
export async function taskToResume(
  { id, messages }: ConversationPart,
  userText: string,
): Promise<{ checkpoint: TaskCheckpoint; reply?: string } | undefined> {
  const last = messages.at(-1)
  const task = last && taskById(taskIdOf(last))
  const isReply = task?.ending?.kind === 'waiting'
  if (!last || !(isReply || resumeLabel.test(userText.trim()))) return undefined
  const checkpoint = await checkpointStore.latestOf(id)
  if (!checkpoint || (isReply && checkpoint.taskId !== taskIdOf(last))) return undefined
  return isReply ? { checkpoint, reply: userText || '见附件' } : { checkpoint }
}

import { taskIdOf, type ChatMessage } from '../../../../../shared/conversation'
import { isOver } from '../../../../stores/tasks/agentTask'
import { taskById } from '../../../../stores/tasks/useTaskStore'
import { lastTexts } from '../../../../stores/tasks/outcome'

/** Returns a message's text for a model. For an unfinished task, that is a description of what it has done. */
export const contentOf = (message: ChatMessage): string =>
  message.content || unfinishedAnswer(taskIdOf(message))

/** Describes what a task said and changed before it was stopped or failed. */
function unfinishedAnswer(taskId?: string): string {
  const task = taskById(taskId)
  if (!task || !isOver(task)) return ''
  const files = (task.files ?? []).map(({ path }) => path).join('、')
  const parts = [...lastTexts(task), files && `已经改动：${files}`].filter(Boolean)
  return parts.length > 0 ? ['（没有做完）', ...parts].join('\n') : ''
}

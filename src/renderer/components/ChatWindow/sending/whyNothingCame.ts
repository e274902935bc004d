import { taskIdOf, type ChatMessage } from '../../../../shared/conversation'
import { lastText, endMessage } from '../../../stores/tasks/outcome'
import { taskById } from '../../../stores/tasks/useTaskStore'
import { answerEnd } from '../resuming/useAnswerEnd'

/** Why the last message of a conversation at rest brings nothing new; undefined when it does. */
export function whyNothingCame(message: ChatMessage): string | undefined {
  if (message.role === 'user') return '' // nobody was asked
  const task = taskById(taskIdOf(message))
  const hasSome = task ? task.toolCallsCount > 0 || lastText(task) : message.content
  const end = task ? endMessage(task) : answerEnd(message)
  return hasSome || !end ? undefined : (end.reason ?? '')
}

import { taskIdOf, type ChatMessage } from '../../../../shared/conversation'
import { lastText, endMessage } from '../../../stores/tasks/outcome'
import { taskById } from '../../../stores/tasks/useTaskStore'
import { answerEnd } from '../resuming/useAnswerEnd'

/** Returns why the last message of an idle conversation brought no result, or undefined when it did. */
export function missingResultReason(message: ChatMessage): string | undefined {
  if (message.role === 'user') return '' // no answer was requested
  const task = taskById(taskIdOf(message))
  const hasSome = task ? task.toolCallsCount > 0 || lastText(task) : message.content
  const end = task ? endMessage(task) : answerEnd(message)
  return hasSome || !end ? undefined : (end.reason ?? '')
}

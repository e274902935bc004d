import type { ChatMessage } from '../../../../../../shared/conversation'
import { failure } from '../../../../../../shared/result'
import { documentIn } from '../../../../../../shared/text/documentIn'
import { changeMessageIn, conversationById } from '../../../../../stores/conversations/conversationStore'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { useChatStore } from '../../../state/chatStore'

/** Matches a text whose first line is short enough for a title, and isn't part of a list, table or quote. */
const TITLE_LINE = /^\s*(?:\*\*|[^\s*+>|`-]).{0,29}\n\s*\S/

/**
 * Saves an answer as a Word file, which is then listed with the answer. Returns a message for the user about problems.
 */
export async function exportAnswer(
  text: string,
  message: ChatMessage,
  task?: AgentTask,
): Promise<string | undefined> {
  const { activeId } = useChatStore.getState() // the user may switch to another conversation meanwhile
  const document = documentIn(text) ?? (TITLE_LINE.test(text) ? documentIn(`# ${text.trim()}`) : undefined)
  const title = document?.title || task?.title || conversationById(activeId)?.title || '回答'
  const written = await hostApi.chat
    .genDocFromStream(document?.text ?? text, title, 'docx', undefined, activeId)
    .catch((error: unknown) => failure(error))
  if (!written.success) return written.error
  const { name, path, notes } = written
  const file = { name, path, type: 'docx', changeType: 'added' as const }
  if (task)
    useTaskStore.getState().changeTask(task.id, (task) => ({ ...task, files: [...(task.files ?? []), file] }))
  else
    changeMessageIn(activeId, message.id, (message) => ({
      ...message,
      generatedFiles: [...(message.generatedFiles ?? []), file],
    }))
  return notes.join('\n') || undefined
}

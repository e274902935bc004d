import type { ChatMessage } from '../../../../../../shared/conversation'
import { failure } from '../../../../../../shared/result'
import { documentIn } from '../../../../../../shared/text/documentIn'
import { changeMessageIn } from '../../../../../stores/conversations/conversationStore'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { useChatStore } from '../../../state/chatStore'

/**
 * Saves an answer as a Word file, which is then listed with the answer. Returns a message for the user about problems.
 */
export async function exportAnswer(
  text: string,
  message: ChatMessage,
  task?: AgentTask,
): Promise<string | undefined> {
  const document = documentIn(text)
  const title = document?.title || task?.title || text.trim().split('\n', 1)[0]!.slice(0, 30)
  const { activeId } = useChatStore.getState() // the user may switch to another conversation meanwhile
  const written = await hostApi.chat
    .genDocFromStream(document?.text ?? text, title, 'docx')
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

import type { ChatMessage } from '../../../../../../shared/conversation'
import { failure } from '../../../../../../shared/result'
import { documentIn } from '../../../../../../shared/text/documentIn'
import { changeMessageIn } from '../../../../../stores/conversations/conversationStore'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { useChatStore } from '../../../state/chatStore'

/** Writes an answer as a Word file, which from then on stands with it. Returns what the user must know. */
export async function exportAnswer(
  text: string,
  message: ChatMessage,
  task?: AgentTask,
): Promise<string | undefined> {
  const document = documentIn(text)
  const title = document?.title || task?.title || text.trim().split('\n', 1)[0]!.slice(0, 30)
  const { activeId } = useChatStore.getState() // the reader may go on to another meanwhile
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

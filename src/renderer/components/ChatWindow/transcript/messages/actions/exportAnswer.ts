import type { ChatMessage } from '../../../../../../shared/conversation'
import { failure } from '../../../../../../shared/result'
import { changeMessageIn } from '../../../../../stores/conversations/conversationStore'
import type { AgentTask } from '../../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../../stores/tasks/useTaskStore'
import { useChatStore } from '../../../state/chatStore'

/** Writes an answer as a Word file, which from then on stands with it. Answers what went wrong. */
export async function exportAnswer(
  text: string,
  message: ChatMessage,
  task?: AgentTask,
): Promise<string | undefined> {
  const heading = /^\s*#{1,6}\s+(.+)/
    .exec(text)?.[1]
    ?.replace(/[*_`#]/g, '')
    .trim()
  const title = heading || task?.title || text.trim().split('\n', 1)[0]!.slice(0, 30)
  const { activeId } = useChatStore.getState() // the reader may go on to another meanwhile
  const written = await hostApi.chat
    .genDocFromStream(text, title, 'docx')
    .catch((error: unknown) => failure(error))
  if (!written.success) return written.error
  const { name, path } = written
  const file = { name, path, type: 'docx', changeType: 'added' as const }
  if (task)
    useTaskStore.getState().changeTask(task.id, (task) => ({ ...task, files: [...(task.files ?? []), file] }))
  else
    changeMessageIn(activeId, message.id, (message) => ({
      ...message,
      generatedFiles: [...(message.generatedFiles ?? []), file],
    }))
  return undefined
}

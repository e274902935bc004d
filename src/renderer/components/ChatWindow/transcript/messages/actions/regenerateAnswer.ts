import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { mayAsk } from '../../../sending/mayAsk'
import { sayForUser } from '../../../sending/sendMessage'
import { withdrawMessages } from './withdrawMessages'

/** Takes back the last answer and says the question again, with all that was attached to it. */
export async function regenerateAnswer(conversationId: string): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const messages = conversationById(conversationId)?.messages ?? []
  const at = messages.findLastIndex(({ role }) => role === 'user')
  const [question, answer] = at < 0 ? [] : messages.slice(at)
  if (!question || !answer) return
  const finish = () => void sayForUser(conversationId, question)
  withdrawMessages({ conversationId, messageId: answer.id, reason: 'regenerate', finish })
}

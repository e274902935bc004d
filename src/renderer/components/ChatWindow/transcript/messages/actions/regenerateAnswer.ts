import type { ChatMessage } from '../../../../../../shared/conversation'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { setDraft } from '../../../chatStore'
import { changeAttachments } from '../../../composer/attachments/attachments'
import { NO_WORDS } from '../../../sending/addExchange'
import { mayAsk } from '../../../sending/mayAsk'
import { sendMessage } from '../../../sending/sendMessage'
import { withdrawMessages } from './withdrawMessages'

/** Takes back the last answer and says the question again, with all that was attached to it. */
export async function regenerateAnswer(conversationId: string): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const messages = conversationById(conversationId)?.messages ?? []
  const at = messages.findLastIndex(({ role }) => role === 'user')
  const [question, answer] = messages.slice(at)
  if (at < 0 || !question) return
  const finish = () => void ask(conversationId, question)
  if (!answer) return finish()
  withdrawMessages({ conversationId, messageId: answer.id, reason: 'regenerate', finish })
}

async function ask(conversationId: string, { content, files }: ChatMessage): Promise<void> {
  const text = content === NO_WORDS ? '' : content
  if (await sendMessage(conversationId, { text, files })) return
  setDraft(conversationId, text)
  changeAttachments(conversationId, () => files ?? [])
}

import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { tryAgain } from '../../../sending/tryAgain'
import { mayAsk } from './mayAsk'

/** Has the last thing that the user said answered, when it has no answer: it was changed, or its answer taken back. */
export async function answerLastMessage(conversationId: string): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const last = conversationById(conversationId)?.messages.at(-1)
  if (last?.role === 'user') await tryAgain(conversationId, last.content)
}

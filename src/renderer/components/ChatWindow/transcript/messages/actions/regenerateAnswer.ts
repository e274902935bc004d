/*
 * Replaces the answer to the last question, keeping the old one until the outcome is known. The
 * old answer is withdrawn, possibly after the user confirms, and `finish` receives the withdrawn
 * part. `answerOrRestore` then asks again and puts that part back if no usable answer came.
 */
import type { WithdrawnPart } from '../../../../../../shared/conversation'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { showToast } from '../../../../controls/overlays/Toast'
import { canAskModel } from '../../../sending/canAskModel'
import { answerLastMessage } from '../../../sending/sendMessage'
import { missingResultReason } from '../../../sending/missingResultReason'
import { restoreMessages } from './restoreMessages'
import { withdrawMessages } from './withdrawMessages'

/** Requests another answer to the last question. */
export async function regenerateAnswer(conversationId: string): Promise<void> {
  if (!(await canAskModel(conversationId))) return
  const messages = conversationById(conversationId)?.messages ?? []
  // For the roles user, assistant, user, assistant, the last question is at 2 and its answer at 3.
  // If several messages follow the question, this is the first, so the withdrawal covers them all.
  // A question without an answer yields undefined and ends here.
  const answer = messages[messages.findLastIndex(({ role }) => role === 'user') + 1]
  if (answer?.role !== 'assistant') return
  const finish = (former: WithdrawnPart) => void answerOrRestore(conversationId, former)
  withdrawMessages({ conversationId, messageId: answer.id, reason: 'regenerate', finish })
}

/** Requests the new answer, and restores the old one with its files if that fails. */
async function answerOrRestore(conversationId: string, former: WithdrawnPart): Promise<void> {
  await answerLastMessage(conversationId)
  const last = conversationById(conversationId)?.messages.at(-1)
  const problem = last && missingResultReason(last)
  if (problem === undefined) return
  // Nobody is asked about files here: changes of the failed attempt are undone, and those undone
  // with the old answer are made again.
  await restoreMessages(conversationId, former, { withFiles: true, isWorthless: true })
  showToast(`没有新的回答，原来的还在。${problem}`)
}

/*
 * Tries the last question again once nothing is running, a model is chosen and the credit check
 * has passed. A failed answer is withdrawn first where necessary, and `tryAgain` then runs as the
 * `finish` of that withdrawal.
 */
import { taskIdOf } from '../../../../../../shared/conversation'
import { sendPageEvent } from '../../../../../pageEvents'
import { ensureCredits } from '../../../../../services/creditsClient'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { chosenModel } from '../../../sending/chosenModel'
import { soon } from '../../../sending/soon'
import { tryAgain } from '../../../sending/tryAgain'
import { isResting } from './isResting'
import { withdrawMessages } from './withdrawMessages'

/** Has the last thing that the user said answered, in place of an answer that failed or never came. */
export async function askAgain(conversationId: string): Promise<void> {
  if (!isResting(conversationId)) return
  if (!chosenModel()) return sendPageEvent('model:connect')
  if (!(await soon(ensureCredits(), true))) return
  // Read after the wait for the credit check, so that messages changed meanwhile are seen.
  const messages = conversationById(conversationId)?.messages ?? []
  const question = messages.findLast(({ role }) => role === 'user')
  const failed = messages.at(-1)
  if (!question || !failed) return
  const finish = () => void tryAgain(conversationId, question.content)
  // With the question itself last, there is no answer to remove. A last message that belongs to a
  // task also stays.
  if (failed === question || taskIdOf(failed)) return finish()
  withdrawMessages({ conversationId, messageId: failed.id, reason: 'regenerate', finish })
}

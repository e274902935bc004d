import type { WithdrawnPart } from '../../../../../../shared/conversation'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { restoreWithdrawn } from '../../../../../stores/conversations/withdrawnParts'
import { showToast } from '../../../../controls/overlays/Toast'
import { mayAsk } from '../../../sending/mayAsk'
import { answerLastMessage } from '../../../sending/sendMessage'
import { whyNothingCame } from '../../../sending/whyNothingCame'
import { withdrawMessages } from './withdrawMessages'

/** Has the last question answered anew, as it stands there. */
export async function regenerateAnswer(conversationId: string): Promise<void> {
  if (!(await mayAsk(conversationId))) return
  const messages = conversationById(conversationId)?.messages ?? []
  const answer = messages[messages.findLastIndex(({ role }) => role === 'user') + 1]
  if (answer?.role !== 'assistant') return
  const finish = (former: WithdrawnPart, kept?: string) =>
    void answerOrBringBack(conversationId, former, kept)
  withdrawMessages({ conversationId, messageId: answer.id, reason: 'regenerate', finish })
}

/** The former answer comes back when there is no new one. */
async function answerOrBringBack(
  conversationId: string,
  former: WithdrawnPart,
  kept?: string,
): Promise<void> {
  await answerLastMessage(conversationId)
  const last = conversationById(conversationId)?.messages.at(-1)
  const problem = last && whyNothingCame(last)
  if (problem === undefined) return
  await restoreWithdrawn(conversationId, former, true)
  const files = kept && `文件的修改已撤销，撤下的内容存在 ${kept}`
  showToast([`没有新的回答，原来的还在。${problem}`, files].filter(Boolean).join('\n'))
}

import type { WithdrawnPart } from '../../../../../../shared/conversation'
import { conversationById } from '../../../../../stores/conversations/conversationStore'
import { restoreWithdrawn } from '../../../../../stores/conversations/withdrawnParts'
import { showToast } from '../../../../controls/overlays/Toast'
import { canAskModel } from '../../../sending/canAskModel'
import { answerLastMessage } from '../../../sending/sendMessage'
import { missingResultReason } from '../../../sending/missingResultReason'
import { withdrawMessages } from './withdrawMessages'

/** Requests another answer to the last question. */
export async function regenerateAnswer(conversationId: string): Promise<void> {
  if (!(await canAskModel(conversationId))) return
  const messages = conversationById(conversationId)?.messages ?? []
  const answer = messages[messages.findLastIndex(({ role }) => role === 'user') + 1]
  if (answer?.role !== 'assistant') return
  const finish = (former: WithdrawnPart, kept?: string) => void answerOrRestore(conversationId, former, kept)
  withdrawMessages({ conversationId, messageId: answer.id, reason: 'regenerate', finish })
}

/** Requests the new answer, and restores the old one if that fails. */
async function answerOrRestore(conversationId: string, former: WithdrawnPart, kept?: string): Promise<void> {
  await answerLastMessage(conversationId)
  const last = conversationById(conversationId)?.messages.at(-1)
  const problem = last && missingResultReason(last)
  if (problem === undefined) return
  await restoreWithdrawn(conversationId, former, true)
  const files = kept && `文件的修改已撤销，撤下的内容存在 ${kept}`
  showToast([`没有新的回答，原来的还在。${problem}`, files].filter(Boolean).join('\n'))
}

import { sendPageEvent } from '../../../pageEvents'
import { ensureCredits } from '../../../services/creditsClient'
import { modelFor } from '../../../stores/agents/agentTaskOptions'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { showToast } from '../../controls/overlays/Toast'
import { noModelMessage } from '../../../services/models/chosenModel'
import { soon } from './soon'
import { runIn } from './useRun'

/** Whether a model can be asked now. What stands in its way is told: nothing may be deleted for a new answer before. */
export async function mayAsk(conversationId: string): Promise<boolean> {
  if (!isResting(conversationId)) return false
  if (modelFor(conversationById(conversationId)?.agentId)) return soon(ensureCredits(), true)
  sendPageEvent('model:connect', { reason: noModelMessage() })
  return false
}

/** Whether messages may be changed. While something runs that works on them, the user is told so. */
export function isResting(conversationId: string): boolean {
  if (!runIn(conversationId)) return true
  showToast('回答还在进行，请等它结束或先停止')
  return false
}

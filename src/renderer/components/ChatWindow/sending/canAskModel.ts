import { sendPageEvent } from '../../../pageEvents'
import { ensureCredits } from '../../../services/creditsClient'
import { modelFor } from '../../../stores/agents/agentTaskOptions'
import { conversationById } from '../../../stores/conversations/conversationStore'
import { showToast } from '../../controls/overlays/Toast'
import { noModelMessage } from '../../../services/models/chosenModel'
import { withTimeout } from './withTimeout'
import { runIn } from './useRun'

/** Returns whether a model can be asked now, and tells the user if not. Check this before an old answer is removed. */
export async function canAskModel(conversationId: string): Promise<boolean> {
  if (!isIdle(conversationId)) return false
  if (modelFor(conversationById(conversationId)?.agentId)) return withTimeout(ensureCredits(), true)
  sendPageEvent('model:connect', { reason: noModelMessage() })
  return false
}

/** Returns whether messages can be changed. Tells the user if a running task or answer prevents it. */
export function isIdle(conversationId: string): boolean {
  if (!runIn(conversationId)) return true
  showToast('回答还在进行，请等它结束或先停止')
  return false
}

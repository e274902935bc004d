import { showToast } from '../../../../controls/Toast'
import { runIn } from '../../../sending/useRun'

/** Whether messages may be changed. While something runs that works on them, the user is told so. */
export function isResting(conversationId: string): boolean {
  if (!runIn(conversationId)) return true
  showToast('回答还在进行，请等它结束或先停止')
  return false
}

import { sendPageEvent } from '../../../../../pageEvents'
import { ensureCredits } from '../../../../../services/creditsClient'
import { chosenModel } from '../../../sending/chosenModel'
import { soon } from '../../../sending/soon'
import { isResting } from './isResting'

/** Whether a question can be asked now. What stands in its way is told: nothing may be deleted for a new answer before. */
export async function mayAsk(conversationId: string): Promise<boolean> {
  if (!isResting(conversationId)) return false
  if (chosenModel()) return soon(ensureCredits(), true)
  sendPageEvent('model:connect')
  return false
}

import type { ChatAttachment } from '../../../../shared/conversation'
import { sendPageEvent } from '../../../pageEvents'
import { chosenModel } from './chosenModel'
import { runTask } from './runTask'
import { runIn } from './useRun'

export interface Said {
  text: string
  files?: ChatAttachment[]
}

/**
 * Says something in a conversation and has it answered. Answers, as soon as it stands there, whether it was taken: what
 * was typed and attached is then no longer needed.
 */
export async function sendMessage(conversationId: string, { text, files = [] }: Said): Promise<boolean> {
  const goal = text.trim()
  if ((!goal && files.length === 0) || runIn(conversationId)) return false
  if (!chosenModel()) {
    sendPageEvent('model:connect')
    return false
  }
  void runTask(conversationId, { goal, said: goal, files })
  return true
}

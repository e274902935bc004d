import type { ChatMessage } from '../../../../../../shared/conversation'
import { setDraft, useChatStore } from '../../../state/chatStore'
import { attachmentsOf, changeAttachments } from '../../../composer/attachments/attachments'
import { wordsOf } from '../../../sending/addExchange'
import { isResting } from '../../../sending/mayAsk'
import { withdrawMessages } from './withdrawMessages'

/** Takes back what the user said, and all that followed. */
export function revertToMessage(message: ChatMessage): void {
  const conversationId = useChatStore.getState().activeId
  if (!isResting(conversationId)) return
  const finish = () => sayAnew(conversationId, message)
  withdrawMessages({ conversationId, messageId: message.id, reason: 'withdraw', finish })
}

/** What was taken back stands where it was written, unless something else does. */
function sayAnew(id: string, message: ChatMessage): void {
  if (useChatStore.getState().drafts[id]?.trim() || attachmentsOf(id).length > 0) return
  setDraft(id, wordsOf(message))
  changeAttachments(id, () => message.files ?? [])
}

/** Takes a message that has come back out of the composer, unless it was changed there. */
export function unsay(id: string, message: ChatMessage): void {
  if (useChatStore.getState().drafts[id]?.trim() !== wordsOf(message).trim()) return
  setDraft(id, '')
  changeAttachments(id, () => [])
}

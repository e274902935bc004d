import type { ChatMessage } from '../../../../../../shared/conversation'
import { setDraft, useChatStore } from '../../../state/chatStore'
import { attachmentsOf, changeAttachments } from '../../../state/attachments'
import { typedTextOf } from '../../../sending/addExchange'
import { isIdle } from '../../../sending/canAskModel'
import { withdrawMessages } from './withdrawMessages'

/** Removes a message of the user and all messages after it. */
export function revertToMessage(message: ChatMessage): void {
  const conversationId = useChatStore.getState().activeId
  if (!isIdle(conversationId)) return
  const finish = () => putIntoComposer(conversationId, message)
  withdrawMessages({ conversationId, messageId: message.id, reason: 'withdraw', finish })
}

/** Puts the removed message back into the composer, unless that contains other text or attachments. */
function putIntoComposer(id: string, message: ChatMessage): void {
  if (useChatStore.getState().drafts[id]?.trim() || attachmentsOf(id).length > 0) return
  setDraft(id, typedTextOf(message))
  changeAttachments(id, () => message.files ?? [])
}

/** Clears the composer after a message was restored, unless the text was changed there. */
export function removeFromComposer(id: string, message: ChatMessage): void {
  if (useChatStore.getState().drafts[id]?.trim() !== typedTextOf(message).trim()) return
  setDraft(id, '')
  changeAttachments(id, () => [])
}

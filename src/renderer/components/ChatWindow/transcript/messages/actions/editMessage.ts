import { create } from 'zustand'
import { changeMessageIn, conversationById } from '../../../../../stores/conversations/conversationStore'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { useChatStore } from '../../../state/chatStore'
import { newQuestion, typedTextOf } from '../../../sending/addExchange'
import { isIdle } from '../../../sending/canAskModel'
import { withdrawMessages } from './withdrawMessages'

interface Editing {
  /** The id of the message that is being edited. */
  messageId?: string
  /** The edited text. It is kept here, because the field is removed when it scrolls out of view. */
  text: string
  /** Whether the field has had the focus. It isn't focused again when it scrolls back into view. */
  isBegun?: boolean
}

export const useEditing = create<Editing>()(() => ({ text: '' }))

export function startEditMessage(message: ChatMessage): void {
  if (!isIdle(useChatStore.getState().activeId)) return
  useEditing.setState({ messageId: message.id, text: typedTextOf(message) }, true)
}

export const cancelEditMessage = (): void => useEditing.setState({ text: '' }, true)

/** Saves an edited message and removes all messages after it. Does nothing when the text is unchanged. */
export function saveEditedMessage(id: string, text: string): void {
  const conversationId = useChatStore.getState().activeId
  const content = text.trim()
  const messages = conversationById(conversationId)?.messages ?? []
  const at = messages.findIndex((message) => message.id === id)
  const message = messages[at]
  if (!message || !content || !isIdle(conversationId)) return
  if (content === message.content.trim()) return cancelEditMessage()
  const edited = newQuestion(Date.now(), content, message.files)
  if (at < messages.length - 1) {
    const instead = [edited]
    withdrawMessages({ conversationId, messageId: id, reason: 'edit', instead, finish: cancelEditMessage })
  } else {
    changeMessageIn(conversationId, id, () => ({ ...edited, id }))
    cancelEditMessage()
  }
}

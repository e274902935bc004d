import { create } from 'zustand'
import { changeMessageIn, conversationById } from '../../../../../stores/conversations/conversationStore'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { useChatStore } from '../../../state/chatStore'
import { newQuestion, wordsOf } from '../../../sending/addExchange'
import { isResting } from '../../../sending/mayAsk'
import { withdrawMessages } from './withdrawMessages'

interface Editing {
  /** The message that the user is changing. */
  messageId?: string
  /** Its words so far. They stay when it scrolls out of sight. */
  text: string
  /** Whether the field has had the focus: when it comes back into sight, the user may be typing elsewhere. */
  isBegun?: boolean
}

export const useEditing = create<Editing>()(() => ({ text: '' }))

export function startEditMessage(message: ChatMessage): void {
  if (!isResting(useChatStore.getState().activeId)) return
  useEditing.setState({ messageId: message.id, text: wordsOf(message) }, true)
}

export const cancelEditMessage = (): void => useEditing.setState({ text: '' }, true)

/** Nothing is sent. The former words go along with all that was said after them, unless they are the same. */
export function saveEditedMessage(id: string, text: string): void {
  const conversationId = useChatStore.getState().activeId
  const content = text.trim()
  const messages = conversationById(conversationId)?.messages ?? []
  const at = messages.findIndex((message) => message.id === id)
  const message = messages[at]
  if (!message || !content || !isResting(conversationId)) return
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

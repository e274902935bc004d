import { create } from 'zustand'
import { changeConversation, conversationById } from '../../../../../stores/conversations/conversationStore'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { useChatStore } from '../../../chatStore'
import { referencesIn } from '../../../sending/addExchange'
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

export function startEditMessage({ id, content }: ChatMessage): void {
  if (isResting(useChatStore.getState().activeId)) useEditing.setState({ messageId: id, text: content }, true)
}

export const cancelEditMessage = (): void => useEditing.setState({ text: '' }, true)

/** Nothing is sent. What was said after the message goes. */
export function saveEditedMessage(id: string, text: string): void {
  const conversationId = useChatStore.getState().activeId
  const content = text.trim()
  if (!content || !isResting(conversationId)) return
  const finish = () => {
    cancelEditMessage()
    changeConversation(conversationId, (conversation) => ({
      ...conversation,
      messages: conversation.messages.map((message) =>
        message.id === id
          ? { ...message, content, referencedFiles: referencesIn(content), timestamp: Date.now() }
          : message,
      ),
    }))
  }
  const messages = conversationById(conversationId)?.messages ?? []
  const next = messages[messages.findIndex((message) => message.id === id) + 1]
  if (next) withdrawMessages({ conversationId, messageId: next.id, reason: 'edit', finish })
  else finish()
}

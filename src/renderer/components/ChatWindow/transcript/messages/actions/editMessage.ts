import { create } from 'zustand'
import { changeMessageIn, conversationById } from '../../../../../stores/conversations/conversationStore'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { useChatStore } from '../../../state/chatStore'
import { referencesIn, wordsOf } from '../../../sending/addExchange'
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

/** Nothing is sent. What was said after the message goes, unless its words are the same. */
export function saveEditedMessage(id: string, text: string): void {
  const conversationId = useChatStore.getState().activeId
  const content = text.trim()
  const messages = conversationById(conversationId)?.messages ?? []
  const at = messages.findIndex((message) => message.id === id)
  if (!content || !isResting(conversationId)) return
  if (content === messages[at]?.content.trim()) return cancelEditMessage()
  const finish = () => {
    cancelEditMessage()
    const change = (message: ChatMessage) => ({
      ...message,
      content,
      referencedFiles: referencesIn(content),
      timestamp: Date.now(),
    })
    changeMessageIn(conversationId, id, change)
  }
  const next = messages[at + 1]
  if (next) withdrawMessages({ conversationId, messageId: next.id, reason: 'edit', finish })
  else finish()
}

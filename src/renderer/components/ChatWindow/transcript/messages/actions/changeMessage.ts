import type { ChatMessage } from '../../../../../../shared/conversation'
import { changeConversation } from '../../../../../stores/conversations/conversationStore'
import { useChatStore } from '../../../state/chatStore'

/** Changes a message of the conversation that is open. */
export function changeMessage(id: string, change: (message: ChatMessage) => ChatMessage): void {
  changeConversation(useChatStore.getState().activeId, (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((message) => (message.id === id ? change(message) : message)),
  }))
}

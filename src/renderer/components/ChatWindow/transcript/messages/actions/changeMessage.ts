import type { ChatMessage } from '../../../../../../shared/conversation'
import { changeConversation } from '../../../../../stores/conversations/conversationStore'
import { useChatStore } from '../../../state/chatStore'

/** Changes a message, of the conversation that is open unless another is named. */
export function changeMessage(
  id: string,
  change: (message: ChatMessage) => ChatMessage,
  conversationId = useChatStore.getState().activeId,
): void {
  changeConversation(conversationId, (conversation) => ({
    ...conversation,
    messages: conversation.messages.map((message) => (message.id === id ? change(message) : message)),
  }))
}

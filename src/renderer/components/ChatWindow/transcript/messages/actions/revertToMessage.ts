import type { ChatMessage } from '../../../../../../shared/conversation'
import { useChatStore } from '../../../chatStore'
import { isResting } from '../../../sending/mayAsk'
import { withdrawMessages } from './withdrawMessages'

/** Takes back what the user said, and all that followed. */
export function revertToMessage({ id: messageId }: ChatMessage): void {
  const conversationId = useChatStore.getState().activeId
  if (isResting(conversationId)) withdrawMessages({ conversationId, messageId, reason: 'withdraw' })
}

import type { Workspace } from '../../../shared/hostApi/workspace'
import { usePageEvent } from '../../pageEvents'
import { selectConversation, startNewConversation } from './state/chatStore'

/** Does what the side bar and the menu ask of the chat. */
export function useChatEvents(currentFolder: Workspace | null): void {
  usePageEvent('menu:file:new-chat', (folder) => startNewConversation(folder ?? currentFolder))
  usePageEvent('conversation:resume', ({ conversationId }) => void selectConversation(conversationId))
}

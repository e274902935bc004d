import type { Workspace } from '../../../shared/hostApi/workspace'
import { usePageEvent } from '../../pageEvents'
import { selectConversation, startNewConversation } from './state/chatStore'

/** Handles the commands of the side bar and the menu that concern the chat. */
export function useChatEvents(currentFolder: Workspace | null): void {
  usePageEvent('menu:file:new-chat', (folder) => startNewConversation(folder ?? currentFolder))
  usePageEvent('conversation:resume', ({ conversationId }) => void selectConversation(conversationId))
}

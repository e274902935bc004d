import type { Workspace } from '../../../shared/hostApi/workspace'
import { usePageEvent } from '../../pageEvents'
import { showConversation, startConversation } from './chatStore'

/** Does what the side bar and the menu ask of the chat. */
export function useChatEvents(currentFolder: Workspace | null): void {
  usePageEvent('menu:file:new-chat', (folder) => startConversation(folder ?? currentFolder))
  usePageEvent('conversation:resume', ({ conversationId }) => void showConversation(conversationId))
}

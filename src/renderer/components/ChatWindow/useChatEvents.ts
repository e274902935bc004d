import type { Workspace } from '../../../shared/hostApi/workspace'
import { usePageEvent } from '../../pageEvents'
import {
  conversationById,
  forgetConversation,
  reloadConversations,
  showConversation,
  startConversation,
} from './chatStore'
import { discardTasks } from './discardTasks'

/** Does what the side bar, the menu and other windows ask of the chat. */
export function useChatEvents(currentFolder: Workspace | null): void {
  usePageEvent('menu:file:new-chat', (folder) => startConversation(folder ?? currentFolder))
  usePageEvent('conversation:resume', ({ conversationId }) => void resume(conversationId))
  usePageEvent('conversation:deleted', ({ conversationId }) => forget(conversationId))
  usePageEvent('conversations:updated', () => void reloadConversations())
}

async function resume(id: string): Promise<void> {
  if (!conversationById(id)) await reloadConversations()
  if (conversationById(id)) showConversation(id)
}

function forget(id: string): void {
  const conversation = conversationById(id)
  forgetConversation(id)
  if (conversation) void discardTasks(conversation)
}

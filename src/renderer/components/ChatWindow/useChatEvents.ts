import { useEffect, useEffectEvent } from 'react'
import type { Workspace } from '../../../shared/hostApi/workspace'
import {
  conversationById,
  forgetConversation,
  reloadConversations,
  showConversation,
  startConversation,
} from './chatStore'
import { discardTasks } from './runTask'

function forget(id: string): void {
  const conversation = conversationById(id)
  forgetConversation(id)
  if (conversation) void discardTasks(conversation)
}

/** Does what the side bar, the menu and other windows ask of the chat. */
export function useChatEvents(currentFolder: Workspace | null): void {
  const startNew = useEffectEvent((event: Event) => {
    const folder = (event as CustomEvent<Workspace | null | undefined>).detail
    startConversation(typeof folder?.path === 'string' ? folder : currentFolder)
  })
  useEffect(() => {
    const over = new AbortController()
    const { signal } = over
    const idOf = (event: Event) => (event as CustomEvent<{ conversationId: string }>).detail.conversationId
    const open = async (event: Event) => {
      const id = idOf(event)
      if (!conversationById(id)) await reloadConversations()
      if (conversationById(id)) showConversation(id)
    }
    document.addEventListener('menu:file:new-chat', (event) => startNew(event), { signal })
    document.addEventListener('conversation:resume', (event) => void open(event), { signal })
    window.addEventListener('conversation:deleted', (event) => forget(idOf(event)), { signal })
    window.addEventListener('conversations:updated', () => void reloadConversations(), { signal })
    return () => over.abort()
  }, [])
}

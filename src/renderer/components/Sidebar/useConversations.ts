import { useEffect, useState } from 'react'
import {
  deleteConversation,
  getLastActiveConversationId,
  loadConversations,
  subscribeConversations,
} from '../../stores/conversationStore'
import { toConversationSummary } from '../../stores/conversations'
import { groupByDay, type ConversationGroup } from './conversationGroups'

/** The user's conversations as they change, and the one that the chat shows. */
export function useConversations() {
  /** None until they have been read. */
  const [groups, setGroups] = useState<ConversationGroup[]>()
  const [activeId, setActiveId] = useState(getLastActiveConversationId)

  useEffect(() => {
    let isMounted = true
    const reload = async () => {
      const list = await loadConversations()
      if (isMounted) setGroups(groupByDay(list.map(toConversationSummary), new Date()))
    }
    void reload()
    const unsubscribe = subscribeConversations(() => void reload())
    window.addEventListener('focus', reload) // the day may have changed
    return () => {
      isMounted = false
      unsubscribe()
      window.removeEventListener('focus', reload)
    }
  }, [])

  useEffect(() => {
    const onActive = (event: Event) => {
      const { detail } = event as CustomEvent<{ conversationId?: string | null } | null>
      setActiveId(detail?.conversationId ?? null)
    }
    window.addEventListener('conversation:active', onActive)
    return () => window.removeEventListener('conversation:active', onActive)
  }, [])

  return {
    groups,
    activeId,
    open(conversationId: string) {
      setActiveId(conversationId)
      document.dispatchEvent(new CustomEvent('conversation:resume', { detail: { conversationId } }))
    },
    async remove(conversationId: string) {
      await deleteConversation(conversationId)
      window.dispatchEvent(new Event('conversations:updated'))
      window.dispatchEvent(new CustomEvent('conversation:deleted', { detail: { conversationId } }))
    },
  }
}

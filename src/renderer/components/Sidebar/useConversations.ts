import { useEffect, useState } from 'react'
import { sendPageEvent, usePageEvent } from '../../pageEvents'
import {
  deleteConversation,
  getLastActiveConversationId,
  loadConversations,
  subscribeConversations,
} from '../../stores/conversations/conversationStore'
import { toConversationSummary } from '../../stores/conversations/conversation'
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

  usePageEvent('conversation:active', ({ conversationId }) => setActiveId(conversationId))

  return {
    groups,
    activeId,
    open(conversationId: string) {
      setActiveId(conversationId)
      sendPageEvent('conversation:resume', { conversationId })
    },
    async remove(conversationId: string) {
      await deleteConversation(conversationId)
      sendPageEvent('conversations:updated')
      sendPageEvent('conversation:deleted', { conversationId })
    },
  }
}

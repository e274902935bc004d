import { useEffect, useMemo, useState } from 'react'
import { sendPageEvent, usePageEvent } from '../../pageEvents'
import {
  deleteConversation,
  getLastActiveConversationId,
  useConversationStore,
} from '../../stores/conversations/conversationStore'
import { showToast } from '../controls/Toast'
import { groupByDay } from './conversationGroups'

/** The user's conversations as they change, and the one that the chat shows. */
export function useConversations() {
  const [activeId, setActiveId] = useState(getLastActiveConversationId)
  const summaries = useConversationStore(({ summaries }) => summaries)
  const today = useToday()
  /** None until they have been read. */
  const groups = useMemo(() => summaries && groupByDay(summaries, new Date(today)), [summaries, today])

  usePageEvent('conversation:active', ({ conversationId }) => setActiveId(conversationId))

  return {
    groups,
    activeId,
    open(conversationId: string) {
      setActiveId(conversationId)
      sendPageEvent('conversation:resume', { conversationId })
    },
    remove: (conversationId: string) =>
      deleteConversation(conversationId).catch(() => showToast('没有删除，请稍后再试')),
  }
}

/** Looked at whenever the user comes back to the window. */
function useToday(): number {
  const [today, setToday] = useState(midnight)
  useEffect(() => {
    const look = () => setToday(midnight())
    window.addEventListener('focus', look)
    return () => window.removeEventListener('focus', look)
  }, [])
  return today
}

const midnight = () => new Date().setHours(0, 0, 0, 0)

/*
 * Gathers what the sidebar needs to know about conversations: the summaries, the active id, the
 * run states and the current time, with functions to open and delete. The active id follows both
 * local clicks and the page event.
 */
import { useState } from 'react'
import { sendPageEvent, usePageEvent } from '../../pageEvents'
import {
  clearAllConversations,
  deleteConversation,
  useConversationStore,
} from '../../stores/conversations/conversationStore'
import { getLastActiveConversationId } from '../../stores/conversations/lastActive'
import { showToast } from '../controls/overlays/Toast'
import { useNow } from '../controls/times/useNow'
import { useRunStates } from '../controls/conversations/useRunStates'

export type Conversations = ReturnType<typeof useConversations> & {
  /** The visible conversation; null if the chat isn't shown. */
  shownId: string | null
}

/** Returns the user's conversations and the active one. */
export function useConversations() {
  // The function itself is passed, so React calls it only for the first render.
  const [activeId, setActiveId] = useState(getLastActiveConversationId)
  /** Null until the list has been read. */
  const summaries = useConversationStore(({ summaries }) => summaries)
  const runStates = useRunStates()
  const now = useNow()
  usePageEvent('conversation:active', ({ conversationId }) => setActiveId(conversationId))
  return {
    summaries,
    activeId,
    runStates,
    now,
    open(conversationId: string) {
      setActiveId(conversationId)
      sendPageEvent('conversation:resume', { conversationId })
    },
    // Errors end in a toast here, so a caller that awaits this sees no rejection.
    remove: (...ids: string[]) => deleteEach(ids).catch(showDeleteError),
    removeAll: () => clearAllConversations(activeId ?? undefined).catch(showDeleteError),
  }
}

async function deleteEach(ids: string[]): Promise<void> {
  // One after the other: the first failure stops the loop, and earlier deletions stand.
  for (const id of ids) await deleteConversation(id)
}

const showDeleteError = () => showToast('没有删除，请稍后再试')

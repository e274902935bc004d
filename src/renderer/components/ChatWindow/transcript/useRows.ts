import { useEffect, useMemo, useState } from 'react'
import { messageCountOf, openParts, taskIdOf, type ConversationPart } from '../../../../shared/conversation'
import { readEarlier } from '../../../stores/conversations/conversationStore'
import { unansweredTask } from '../../../stores/tasks/readTask'
import { useTasksOf } from '../../../stores/tasks/useTasksOf'
import { taskById, useTaskStore } from '../../../stores/tasks/useTaskStore'
import { withdrawnRows } from './messages/messageRows'
import { createRows } from './rows'
import { isLeftBeforeEnd } from './useStickToEnd'

const MESSAGES_AT_ONCE = 10

/** The index of the first message that was shown, by conversation. */
const lastShownFrom = new Map<string, number>()

/**
 * Returns the rows for the last messages of a conversation, and for earlier ones as the reader scrolls back. Tasks are
 * loaded when they come into view.
 */
export function useRows(conversation: ConversationPart) {
  const { id, messages, earlier, withdrawnParts } = conversation
  const withdrawn = useMemo(() => openParts({ withdrawnParts }), [withdrawnParts])
  // These are indexes in the whole conversation, including messages that aren't loaded.
  const [firstFrom] = useState(() => {
    const from = Math.max(0, messageCountOf(conversation) - MESSAGES_AT_ONCE)
    return isLeftBeforeEnd(id) ? Math.min(from, lastShownFrom.get(id) ?? from) : from
  })
  const [wantedFrom, setWantedFrom] = useState(firstFrom)
  const [shownFrom, setShownFrom] = useState(() => {
    const isKnown = messages
      .slice(firstFrom - earlier)
      .every((message) => !taskIdOf(message) || taskById(taskIdOf(message)))
    return isKnown ? firstFrom : undefined
  })
  useEffect(() => {
    let isWanted = true
    if (wantedFrom < earlier) {
      // Allows another attempt when the reader scrolls again.
      readEarlier(id).catch(() => isWanted && setWantedFrom(earlier))
      return () => void (isWanted = false)
    }
    const wanted = messages.slice(wantedFrom - earlier)
    const ids = wanted.flatMap((message) => taskIdOf(message) ?? [])
    const unstored = wanted.flatMap((message) => unansweredTask(message, id) ?? [])
    void useTaskStore
      .getState()
      .loadTasks(ids, unstored)
      .then(() => {
        if (!isWanted) return
        lastShownFrom.set(id, wantedFrom)
        setShownFrom(wantedFrom)
      })
    return () => void (isWanted = false)
  }, [id, messages, earlier, wantedFrom])

  const tasks = useTasksOf(id)
  const [rowsOf] = useState(createRows)
  const rows = useMemo(() => {
    if (shownFrom === undefined) return undefined
    const shown = rowsOf(messages.slice(shownFrom - earlier), tasks, withdrawn)
    return shownFrom === 0 ? [...withdrawnRows(withdrawn, ''), ...shown] : shown
  }, [rowsOf, shownFrom, messages, earlier, tasks, withdrawn])
  return {
    /** Undefined until the first rows can be rendered. */
    rows,
    showEarlier: () => shownFrom === wantedFrom && setWantedFrom(Math.max(0, wantedFrom - MESSAGES_AT_ONCE)),
  }
}

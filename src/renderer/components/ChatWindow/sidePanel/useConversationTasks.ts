import { useEffect, useMemo, useState } from 'react'
import { taskIdOf, type ConversationPart } from '../../../../shared/conversation'
import { readEarlier } from '../../../stores/conversations/conversationStore'
import { useTasksOf } from '../../../stores/tasks/useTasksOf'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'

const TASKS_AT_ONCE = 20

/** Returns the latest tasks of a conversation, newest first, and a function that loads more if there are any. */
export function useConversationTasks({ id, messages, earlier }: ConversationPart) {
  const [most, setMost] = useState(TASKS_AT_ONCE)
  const ids = useMemo(() => messages.flatMap((message) => taskIdOf(message) ?? []), [messages])
  useEffect(() => {
    void useTaskStore.getState().loadTasks(ids.slice(-most))
  }, [ids, most])
  const showEarlier = () => {
    setMost(most + TASKS_AT_ONCE)
    if (ids.length <= most) readEarlier(id).catch(() => {}) // the button remains for another attempt
  }
  const hasMore = ids.length > most || earlier > 0
  return { tasks: useTasksOf(id), showEarlier: hasMore ? showEarlier : undefined }
}

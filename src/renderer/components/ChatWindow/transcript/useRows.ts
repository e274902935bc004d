import { useEffect, useMemo, useState } from 'react'
import { taskIdOf, type Conversation } from '../../../../shared/conversation'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import { unansweredTask } from '../../../stores/tasks/readTask'
import { taskById, useTaskStore } from '../../../stores/tasks/useTaskStore'
import { rowsOf } from './rows'

const MESSAGES_AT_ONCE = 10

/** The end of a conversation, and more of it as the reader goes back: its tasks are read when they come into view. */
export function useRows({ id, messages }: Conversation) {
  const [firstFrom] = useState(() => Math.max(0, messages.length - MESSAGES_AT_ONCE))
  const [wantedFrom, setWantedFrom] = useState(firstFrom)
  const [shownFrom, setShownFrom] = useState(() => {
    const isKnown = messages
      .slice(firstFrom)
      .every((message) => !taskIdOf(message) || taskById(taskIdOf(message)))
    return isKnown ? firstFrom : undefined
  })
  useEffect(() => {
    let isWanted = true
    const wanted = messages.slice(wantedFrom)
    const ids = wanted.flatMap((message) => taskIdOf(message) ?? [])
    const unstored = wanted.flatMap((message) => unansweredTask(message, id) ?? [])
    void useTaskStore
      .getState()
      .loadTasks(ids, unstored)
      .then(() => isWanted && setShownFrom(wantedFrom))
    return () => void (isWanted = false)
  }, [id, messages, wantedFrom])

  const tasks = useTasksOf(id)
  const rows = useMemo(
    () => (shownFrom === undefined ? undefined : rowsOf(messages.slice(shownFrom), tasks)),
    [shownFrom, messages, tasks],
  )
  return {
    /** None until the first of them can be drawn. */
    rows,
    showEarlier: () => shownFrom === wantedFrom && setWantedFrom(Math.max(0, wantedFrom - MESSAGES_AT_ONCE)),
  }
}

/** The same list for as long as only running texts change: their rows follow those by themselves. */
function useTasksOf(conversationId: string): AgentTask[] {
  const [whileShaped] = useState(() => {
    let last: AgentTask[] = []
    return (tasks: AgentTask[]) => {
      const isSame = tasks.length === last.length && tasks.every(({ shape }, at) => shape === last[at]?.shape)
      return isSame ? last : (last = tasks)
    }
  })
  return useTaskStore(({ tasks }) =>
    whileShaped(tasks.filter((task) => task.conversationId === conversationId)),
  )
}

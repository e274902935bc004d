import { useEffect, useMemo, useState } from 'react'
import { Virtuoso } from 'react-virtuoso'
import type { AgentTask } from '../../../stores/tasks/agentTask'
import type { Conversation } from '../../../../shared/conversation'
import { taskById, useTaskStore } from '../../../stores/tasks/useTaskStore'
import { IconButton } from '../../controls/Button'
import { taskIdOf } from '../../../../shared/conversation'
import { rowsOf, type Row } from './rows'
import { RowView } from './RowView'
import { useStickToEnd } from './useStickToEnd'
import './questions/card.css'
import './run.css'

/** What was said and done in a conversation, following the newest until the reader scrolls back. */
export function Transcript({ conversation }: { conversation: Conversation }) {
  const rows = useRows(conversation)
  const { scrollerRef, isAtEnd, toEnd } = useStickToEnd()
  const count = conversation.messages.length
  useEffect(() => {
    if (count > 0) toEnd() // what was just said is seen, wherever the reader was
  }, [count, toEnd])
  if (!rows) return <div className="chat-messages" />
  return (
    <div className="chat-messages">
      <Virtuoso<Row>
        data={rows}
        scrollerRef={scrollerRef}
        computeItemKey={keyOf}
        itemContent={drawRow}
        defaultItemHeight={32}
        increaseViewportBy={400}
      />
      {!isAtEnd && <IconButton className="chat-to-end" icon="ArrowDown" label="回到最新" onClick={toEnd} />}
    </div>
  )
}

const keyOf = (_: number, row: Row) => row.key
const drawRow = (_: number, row: Row) => <RowView row={row} />

/** None until the conversation's tasks have been read. */
function useRows({ id, messages }: Conversation): Row[] | undefined {
  const [isRead, setRead] = useState(() => messages.map(taskIdOf).every((id) => !id || taskById(id)))
  useEffect(() => {
    if (isRead) return
    const ids = messages.flatMap((message) => taskIdOf(message) ?? [])
    void useTaskStore
      .getState()
      .loadTasks(ids)
      .then(() => setRead(true))
  }, [isRead, messages])
  const tasks = useTasksOf(id)
  return useMemo(() => (isRead ? rowsOf(messages, tasks) : undefined), [isRead, messages, tasks])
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

import { useEffect, useLayoutEffect, useState } from 'react'
import { messageCountOf, type ConversationPart } from '../../../../shared/conversation'
import { keepInView } from '../../../stores/tasks/useTaskStore'
import { IconButton } from '../../controls/Button'
import type { MessageRow } from './messages/messageRows'
import { SearchSidebar } from './messages/sources/SearchSidebar'
import { WithdrawalDialog } from './messages/WithdrawalDialog'
import type { Row } from './rows'
import { RowView } from './RowView'
import { RunRows } from './run/RunRows'
import type { TaskRow } from './run/taskRows'
import { useRows } from './useRows'
import { useStickToEnd } from './useStickToEnd'
import './questions/card.css'
import './run.css'

/** What was said and done in a conversation, following the newest until the reader scrolls back. */
export function Transcript({ conversation }: { conversation: ConversationPart }) {
  const { rows, showEarlier } = useRows(conversation)
  const { scrollerRef, isAtEnd, toEnd } = useStickToEnd()
  const { id } = conversation
  const count = messageCountOf(conversation)
  useEffect(() => keepInView(id), [id])
  useLayoutEffect(() => {
    if (count > 0) toEnd() // what was just said is seen, wherever the reader was
  }, [count, toEnd])
  return (
    <div className="chat-messages">
      <div className="chat-scroller" ref={scrollerRef}>
        <div>{rows && <LastRows rows={rows} showEarlier={showEarlier} />}</div>
      </div>
      <WithdrawalDialog />
      <SearchSidebar />
      {!isAtEnd && <IconButton className="chat-to-end" icon="ArrowDown" label="回到最新" onClick={toEnd} />}
    </div>
  )
}

const ROWS_AT_ONCE = 60

/** More of them come as the reader nears the first. What is out of sight costs the browser next to nothing. */
function LastRows({ rows, showEarlier }: { rows: Row[]; showEarlier(): void }) {
  const [first, setFirst] = useState(() => placeOf(rows, rows.length - ROWS_AT_ONCE))
  const found = rows.findIndex(({ key }) => key === first.key)
  // It may be summed up with others by now.
  const from = found < 0 ? Math.max(0, Math.min(first.at, rows.length - ROWS_AT_ONCE)) : found
  const showMore = () => (from > 0 ? setFirst(placeOf(rows, from - ROWS_AT_ONCE)) : showEarlier())
  return (
    <>
      <div key={`${rows[0]?.key}:${from}`} ref={(top) => onComingNear(top, showMore)} />
      {sectionsOf(rows, from).map((part) =>
        Array.isArray(part) ? (
          <RunRows key={part[0]!.key} rows={part} />
        ) : (
          <RowView key={part.key} row={part} />
        ),
      )}
    </>
  )
}

/** The rows from there on, those of a task together: its header comes along, however long the task is. */
function sectionsOf(rows: Row[], from: number): (MessageRow | TaskRow[])[] {
  const parts: (MessageRow | TaskRow[])[] = []
  for (const row of rows.slice(from)) {
    const last = parts.at(-1)
    if (!('taskId' in row)) parts.push(row)
    else if (Array.isArray(last) && last[0]!.taskId === row.taskId) last.push(row)
    else parts.push(row.kind === 'run' ? [row] : [headOf(rows, from), row])
  }
  return parts
}

const headOf = (rows: Row[], from: number) =>
  rows[rows.slice(0, from).findLastIndex(({ kind }) => kind === 'run')] as TaskRow

function placeOf(rows: Row[], wanted: number): { key?: string; at: number } {
  const at = Math.max(0, wanted)
  return { key: rows[at]?.key, at }
}

const NEAR = '800px 0px'

function onComingNear(element: HTMLElement | null, run: () => void): (() => void) | undefined {
  const scroller = element?.closest('.chat-scroller')
  if (!element || !scroller) return undefined
  const observer = new IntersectionObserver(
    ([entry]) => {
      if (!entry?.isIntersecting) return
      if (scroller.scrollTop === 0) scroller.scrollTop = 1 // at the very top the browser would not hold what is read
      run()
    },
    { root: scroller, rootMargin: NEAR },
  )
  observer.observe(element)
  return () => observer.disconnect()
}

import { useEffect, useLayoutEffect, useState } from 'react'
import { messageCountOf, type ConversationPart } from '../../../../shared/conversation'
import { keepInView } from '../../../stores/tasks/useTaskStore'
import { IconButton } from '../../controls/Button'
import type { Row } from './rows'
import { RowView } from './RowView'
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
      {!isAtEnd && <IconButton className="chat-to-end" icon="ArrowDown" label="回到最新" onClick={toEnd} />}
    </div>
  )
}

const ROWS_AT_ONCE = 60

/** More of them come as the reader nears the first. What is out of sight costs the browser next to nothing. */
function LastRows({ rows, showEarlier }: { rows: Row[]; showEarlier(): void }) {
  const [first, setFirst] = useState(() => placeOf(rows, rows.length - ROWS_AT_ONCE))
  const found = rows.findIndex(({ key }) => key === first.key)
  const from = found < 0 ? first.at : found // how far a tool has come is told in a row that goes again
  const showMore = () => (from > 0 ? setFirst(placeOf(rows, from - ROWS_AT_ONCE)) : showEarlier())
  return (
    <>
      <div key={`${rows[0]?.key}:${from}`} ref={(top) => onComingNear(top, showMore)} />
      {rows.slice(from).map((row) => (
        <RowView key={row.key} row={row} />
      ))}
    </>
  )
}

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

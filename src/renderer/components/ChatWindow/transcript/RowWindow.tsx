/*
 * Keeps a long list of rows cheap by rendering a slice of it, whose start is remembered by row
 * key. An Edge at each open end watches the scroller and moves the slice by 60 rows when it comes
 * near; at the very top it asks for earlier rows instead. Rows of one task are put into a common
 * section.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { usePositionRestore } from './parts/readingPosition'
import type { Row } from './rows'
import { RowView } from './RowView'
import type { TaskRow } from './run/taskRows'
import { useUnfoldedRows } from './useUnfoldedRows'

const ROWS_AT_ONCE = 60
const MAX_ROWS = 160

interface RowWindowProps {
  rows: Row[]
  isAtEnd: boolean
  showEarlier(): void
}

/** Renders only the rows around the reader's position, and moves that range when the reader gets near its ends. */
export function RowWindow({ rows: all, isAtEnd, showEarlier }: RowWindowProps) {
  const rows = useUnfoldedRows(all)
  const count = rows.length
  // Starts with the last 60 rows, or with all if there are fewer.
  const [first, setFirst] = useState(() => placeOf(rows, count - ROWS_AT_ONCE))
  const found = rows.findIndex(({ key }) => key === first.key)
  // The first row may be inside a collapsed section now.
  const from = found < 0 ? Math.max(0, Math.min(first.at, count - ROWS_AT_ONCE)) : found
  // At the end of the conversation the range stays open, so new rows appear at once.
  const end = isAtEnd ? count : Math.min(count, from + MAX_ROWS)
  const moveTo = (at: number) => setFirst(placeOf(rows, at))
  // An open range can outgrow the limit. With 500 rows and a start at 300 it holds 200, so the
  // start moves to 420 and 80 rows remain. Setting state while rendering makes React render again
  // before it shows anything.
  if (end - from > MAX_ROWS) moveTo(count - MAX_ROWS / 2)
  // Leaves up to 60 rows above the wanted one, so that the reader can scroll back from it. The
  // result tells whether the row exists.
  usePositionRestore((wanted) => {
    const at = rows.findIndex(({ key }) => key === wanted)
    if (at >= 0) moveTo(at - ROWS_AT_ONCE)
    return at >= 0
  })
  return (
    <>
      <Edge
        key={`${rows[0]?.key}:${from}`}
        onNear={() => (from > 0 ? moveTo(from - ROWS_AT_ONCE) : showEarlier())}
      />
      {groupByTask(rows, from, end).map((part) =>
        Array.isArray(part) ? (
          <section key={part[0]!.key}>
            {part.map((row) => (
              <RowView key={row.key} row={row} />
            ))}
          </section>
        ) : (
          <RowView key={part.key} row={part} />
        ),
      )}
      {end < count && <Edge key={from} isBeforeMore onNear={() => moveTo(from + ROWS_AT_ONCE)} />}
    </>
  )
}

/**
 * The key finds the row again after others were added above it; the index is the fallback when the
 * key is gone.
 */
function placeOf(rows: Row[], wanted: number): { key?: string; at: number } {
  const at = Math.max(0, wanted)
  return { key: rows[at]?.key, at }
}

/** Groups the rows of each task, so that the task's header can stay visible above them while scrolling. */
function groupByTask(rows: Row[], from: number, end: number): (Row | TaskRow[])[] {
  const parts: (Row | TaskRow[])[] = []
  for (const row of rows.slice(from, end)) {
    const last = parts.at(-1)
    if (!('taskId' in row)) parts.push(row)
    else if (Array.isArray(last) && last[0]!.taskId === row.taskId) last.push(row)
    else parts.push(row.kind === 'run' ? [row] : [headerAbove(rows, from), row])
  }
  return parts
}

/**
 * A slice may begin in the middle of a task. If it starts at row 100 and the run row is at 80, row
 * 80 is placed first in the section. This relies on a run row standing before the task's other
 * rows.
 */
const headerAbove = (rows: Row[], from: number) =>
  rows[rows.findLastIndex(({ kind }, at) => at < from && kind === 'run')] as TaskRow

const NEAR = '800px 0px'

function Edge({ isBeforeMore, onNear }: { isBeforeMore?: true; onNear(): void }) {
  // Calls the latest onNear, though the observer is created only once.
  const comeNear = useEffectEvent(onNear)
  const element = useRef<HTMLDivElement>(null)
  useEffect(() => {
    const scroller = element.current!.closest('.chat-scroller')!
    const observer = new IntersectionObserver(
      (entries) => {
        if (!entries.at(-1)!.isIntersecting) return
        // At position 0, browsers don't keep the visible rows in place when others are added above.
        if (scroller.scrollTop === 0) scroller.scrollTop = 1
        comeNear()
      },
      { root: scroller, rootMargin: NEAR },
    )
    // An observer reports once when it starts, then only on crossings. Callers therefore change
    // the key when the range moves: the new Edge checks again, even if it is still near.
    observer.observe(element.current!)
    return () => observer.disconnect()
  }, [])
  return <div ref={element} data-before-more={isBeforeMore} />
}

import { useEffect } from 'react'
import { Virtuoso } from 'react-virtuoso'
import type { Conversation } from '../../../../shared/conversation'
import { IconButton } from '../../controls/Button'
import type { Row } from './rows'
import { RowView } from './RowView'
import { useRows } from './useRows'
import { useStickToEnd } from './useStickToEnd'
import './questions/card.css'
import './run.css'

/** It falls by as many rows as are put before the others, which so stay in their place. */
const FIRST_INDEX = 1_000_000

/** What was said and done in a conversation, following the newest until the reader scrolls back. */
export function Transcript({ conversation }: { conversation: Conversation }) {
  const { rows, isLong, earlierCount, showEarlier } = useRows(conversation)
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
        firstItemIndex={FIRST_INDEX - earlierCount}
        // The list stays hidden until it has found that place.
        initialTopMostItemIndex={isLong ? { index: 'LAST', align: 'end' } : 0}
        startReached={showEarlier}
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

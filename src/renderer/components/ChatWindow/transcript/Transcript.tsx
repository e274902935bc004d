/*
 * Lays out the scrolling part of a conversation together with the elements that belong beside it.
 * useRows turns the conversation into rows, RowWindow renders some of them, and useStickToEnd
 * tells whether the reader is at the end, which decides both how far the rows reach and whether
 * the button back to the end is shown.
 */
import { useEffect, useLayoutEffect, useRef } from 'react'
import { messageCountOf, type ConversationPart } from '../../../../shared/conversation'
import { keepInView } from '../../../stores/tasks/useTaskStore'
import { IconButton } from '../../controls/buttons/Button'
import { workAreaRef } from '../../controls/layout/workAreas'
import { SearchSidebar } from './messages/sources/SearchSidebar'
import { WithdrawalDialog } from './messages/WithdrawalDialog'
import { RowWindow } from './RowWindow'
import { useRows } from './useRows'
import { useStickToEnd } from './useStickToEnd'
import './run.css'

/**
 * Shows the messages and task steps of a conversation. Scrolls along with new content until the reader scrolls back.
 */
export function Transcript({ conversation }: { conversation: ConversationPart }) {
  const { rows, showEarlier } = useRows(conversation)
  const { id } = conversation
  const { scrollerRef, isAtEnd, toEnd } = useStickToEnd(id)
  const count = messageCountOf(conversation)
  // Starts with the current count, so that the first render doesn't force a scroll.
  const lastCount = useRef(count)
  useEffect(() => keepInView(id), [id])
  // Runs before the browser paints, so the new message isn't first seen at the old position. A
  // falling count scrolls too.
  useLayoutEffect(() => {
    if (count !== lastCount.current) toEnd() // scrolls to the user's new message
    lastCount.current = count
  }, [count, toEnd])
  return (
    <div className="chat-messages">
      <div className="chat-scroller" ref={scrollerRef}>
        <div>{rows && <RowWindow rows={rows} isAtEnd={isAtEnd} showEarlier={showEarlier} />}</div>
      </div>
      <div className="chat-column" ref={workAreaRef} />
      <WithdrawalDialog />
      <SearchSidebar />
      {!isAtEnd && <IconButton className="chat-to-end" icon="ArrowDown" label="回到最新" onClick={toEnd} />}
    </div>
  )
}

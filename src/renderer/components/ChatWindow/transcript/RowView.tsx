import { memo } from 'react'
import { shallow } from 'zustand/shallow'
import { PlainIfBroken } from '../../controls/PlainIfBroken'
import { ChatMessageItem } from './messages/ChatMessageItem'
import { Withdrawn } from './messages/Withdrawn'
import type { Row } from './rows'
import { TaskRowView } from './run/TaskRowView'

/** Renders one row. It is memoised, so that only changed rows are rendered again. */
export const RowView = memo(
  function RowView({ row }: { row: Row }) {
    return (
      <div
        className={`row row-${row.kind}`}
        data-key={row.key}
        data-within={('isWithin' in row && row.isWithin) || undefined}
      >
        <PlainIfBroken text={textOf(row)}>
          <Content row={row} />
        </PlainIfBroken>
      </div>
    )
  },
  (before, after) => shallow(before.row, after.row),
)

function Content({ row }: { row: Row }) {
  if (row.kind === 'withdrawn') return <Withdrawn part={row.part} />
  return 'message' in row ? <ChatMessageItem row={row} /> : <TaskRowView row={row} />
}

/** Returns the text that a row shows, apart from its formatting. */
function textOf(row: Row): string | undefined {
  if (row.kind === 'said' || row.kind === 'answer') return row.message.content
  if (row.kind === 'note' || row.kind === 'result') return row.text
  return row.kind === 'tool' ? row.result?.content : undefined
}

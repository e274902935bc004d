import { memo } from 'react'
import { shallow } from 'zustand/shallow'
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
        <Content row={row} />
      </div>
    )
  },
  (before, after) => shallow(before.row, after.row),
)

function Content({ row }: { row: Row }) {
  if (row.kind === 'withdrawn') return <Withdrawn part={row.part} />
  return 'message' in row ? <ChatMessageItem row={row} /> : <TaskRowView row={row} />
}

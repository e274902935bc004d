import { memo } from 'react'
import { shallow } from 'zustand/shallow'
import { Markdown } from '../../Markdown/Markdown'
import { ApprovalCard } from './questions/ApprovalCard'
import { Fold } from './Fold'
import { PromptCard } from './questions/PromptCard'
import type { Row } from './rows'
import { RunEnd } from './RunEnd'
import { withoutEmoji } from './withoutEmoji'
import { ToolRow } from './ToolRow'
import { usePacedText } from './usePacedText'
import { useStep, type StepPlace } from './useStep'

/** Drawn anew only when something of this very row has changed. */
export const RowView = memo(
  function RowView({ row }: { row: Row }) {
    return (
      <div className={`row row-${row.kind}`}>
        <Content row={row} />
      </div>
    )
  },
  (before, after) => shallow(before.row, after.row),
)

function Content({ row }: { row: Row }) {
  switch (row.kind) {
    case 'said':
      return <p>{row.text}</p>
    case 'text':
      return <StreamedText {...row} />
    case 'answer':
      return <Markdown text={row.text} />
    case 'thinking':
      return <Thinking {...row} rowKey={row.key} />
    case 'note':
      return <p data-alarm={/^[⛔❌⚠]/u.test(row.text) || undefined}>{withoutEmoji(row.text)}</p>
    case 'tool':
      return <ToolRow {...row} rowKey={row.key} />
    case 'prompt':
      return <PromptCard {...row} />
    case 'approval':
      return <ApprovalCard {...row} />
    case 'end':
      return <RunEnd {...row} />
  }
}

function StreamedText(place: StepPlace) {
  const step = useStep(place)
  const content = step?.content ?? ''
  const text = usePacedText(content)
  return step && <Markdown text={text} isStreaming={step.metadata.isStreaming || text !== content} />
}

function Thinking({ rowKey, ...place }: StepPlace & { rowKey: string }) {
  const step = useStep(place)
  if (!step?.content.trim()) return null
  return (
    <Fold
      rowKey={rowKey}
      className="thinking"
      label={<span data-running={step.metadata.isStreaming || undefined}>思考过程</span>}
    >
      {() => <div className="thinking-text">{step.content.trim()}</div>}
    </Fold>
  )
}

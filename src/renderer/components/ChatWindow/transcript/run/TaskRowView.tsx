import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { ApprovalRow } from '../questions/ApprovalRow'
import { Fold } from '../Fold'
import { HumanDecisionPrompt } from '../questions/HumanDecisionPrompt'
import type { TaskRow } from './taskRows'
import { RunEnd } from './RunEnd'
import { withoutEmoji } from '../withoutEmoji'
import { ToolRow } from '../tools/ToolRow'
import { usePacedText } from '../usePacedText'
import { useStep, type StepPlace } from '../useStep'

export function TaskRowView({ row }: { row: TaskRow }) {
  switch (row.kind) {
    case 'text':
      return <StreamedText {...row} />
    case 'result':
      return <StreamingMarkdown text={row.text} />
    case 'thinking':
      return <Thinking {...row} rowKey={row.key} />
    case 'note':
      return <p data-alarm={/^[⛔❌⚠]/u.test(row.text) || undefined}>{withoutEmoji(row.text)}</p>
    case 'tool':
      return <ToolRow {...row} rowKey={row.key} />
    case 'prompt':
      return <HumanDecisionPrompt {...row} />
    case 'approval':
      return <ApprovalRow {...row} />
    case 'end':
      return <RunEnd {...row} />
  }
}

function StreamedText(place: StepPlace) {
  const step = useStep(place)
  const content = step?.content ?? ''
  const text = usePacedText(content)
  return step && <StreamingMarkdown text={text} isStreaming={step.metadata.isStreaming || text !== content} />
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

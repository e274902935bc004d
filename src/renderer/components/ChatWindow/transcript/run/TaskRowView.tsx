/*
 * Turns one row of a task's transcript into the component for its kind. The row's fields become
 * props; components that need the key get it again as rowKey, because React keeps key to itself
 * and doesn't pass it on. A text row is looked up by its place in the task, and StreamedText then
 * paces its content.
 */
import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { ApprovalRow } from '../questions/ApprovalRow'
import { HumanDecisionPrompt } from '../questions/HumanDecisionPrompt'
import { AgentToolCard } from '../tools/AgentToolCard'
import { usePacedText } from '../parts/usePacedText'
import { useStep, type StepPlace } from '../parts/useStep'
import { withoutEmoji } from '../../../../../shared/text/withoutEmoji'
import { FoldedSteps } from './FoldedSteps'
import { RequirementsRow } from './requirements/RequirementsRow'
import { RoleHead } from './RoleHead'
import { RunEnd } from './RunEnd'
import { RunHeader } from './RunHeader'
import type { TaskRow } from './taskRows'
import { Thinking } from './Thinking'

export function TaskRowView({ row }: { row: TaskRow }) {
  switch (row.kind) {
    case 'run':
      return <RunHeader {...row} rowKey={row.key} />
    case 'steps':
      return <FoldedSteps {...row} rowKey={row.key} />
    case 'role':
      return <RoleHead {...row} rowKey={row.key} />
    case 'text':
      return <StreamedText {...row} />
    case 'requirements':
      return <RequirementsRow {...row} rowKey={row.key} />
    case 'result':
      return <StreamingMarkdown text={row.text} />
    case 'thinking':
      return <Thinking {...row} rowKey={row.key} />
    case 'note':
      // The marker is tested on the raw text, before withoutEmoji changes it. Undefined leaves the
      // attribute out, whereas React would write false as a value.
      return <p data-alarm={/^[⛔❌⚠]/u.test(row.text) || undefined}>{withoutEmoji(row.text)}</p>
    case 'tool':
      return <AgentToolCard {...row} rowKey={row.key} />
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
  const text = usePacedText(content, step?.metadata.isStreaming)
  // Streaming mode lasts until the paced text has caught up with the content, even if the step
  // itself has already ended.
  return step && <StreamingMarkdown text={text} isStreaming={step.metadata.isStreaming || text !== content} />
}

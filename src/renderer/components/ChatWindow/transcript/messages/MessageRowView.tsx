/*
 * Chooses the component for one row of a message and renders the answer's text itself. For that
 * text, the stored message goes through `useAnswer` for its current state, then through pacing,
 * and then into Markdown inside the citations.
 */
import type { ChatMessage } from '../../../../../shared/conversation'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { ResultFilesCard } from '../files/ResultFilesCard'
import { usePacedText } from '../usePacedText'
import { AnswerFoot } from './AnswerFoot'
import type { MessageRow } from './messageRows'
import { Citations } from './sources/Citations'
import { SearchSourcesBar } from './sources/SearchSourcesBar'
import { ThinkingPanel } from './ThinkingPanel'
import { UserMessage } from './UserMessage'
import './messages.css'

export function MessageRowView({ row }: { row: MessageRow }) {
  switch (row.kind) {
    case 'said':
      return <UserMessage {...row} />
    case 'thoughts':
      return <ThinkingPanel {...row} />
    case 'answer':
      return <Answer message={row.message} />
    case 'sources':
      return <SearchSourcesBar {...row} />
    case 'files':
      // A message without generated files passes an empty list.
      return <ResultFilesCard files={row.message.generatedFiles ?? []} />
    case 'foot':
      return <AnswerFoot {...row} />
  }
}

/**
 * A component of its own, so that its hooks run just for answer rows and not inside the switch.
 */
function Answer({ message: stored }: { message: ChatMessage }) {
  const message = useAnswer(stored)
  const { content, isStreaming = false } = message
  const text = usePacedText(content, isStreaming)
  if (!text) return null
  // Stays in streaming mode after the stream has ended, for as long as the paced text differs from
  // the full content.
  return (
    <Citations message={message}>
      <StreamingMarkdown text={text} isStreaming={isStreaming || text !== content} />
    </Citations>
  )
}

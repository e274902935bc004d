import type { ChatMessage } from '../../../../../shared/conversation'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { RunFiles } from '../files/RunFiles'
import { usePacedText } from '../usePacedText'
import { AnswerFoot } from './AnswerFoot'
import type { MessageRow } from './messageRows'
import { UserMessage } from './UserMessage'
import './messages.css'

export function MessageRowView({ row }: { row: MessageRow }) {
  switch (row.kind) {
    case 'said':
      return <UserMessage {...row} />
    case 'answer':
      return <Answer message={row.message} />
    case 'files':
      return <RunFiles files={row.message.generatedFiles ?? []} />
    case 'foot':
      return <AnswerFoot {...row} />
  }
}

function Answer({ message }: { message: ChatMessage }) {
  const { content, isStreaming } = useAnswer(message)
  const text = usePacedText(content)
  return text && <StreamingMarkdown text={text} isStreaming={isStreaming || text !== content} />
}

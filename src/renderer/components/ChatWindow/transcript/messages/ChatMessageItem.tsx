/*
 * Maps each kind of row to its component, so that one message can be spread over several rows of
 * the transcript. Most components get the row's fields as props, so a renamed field in
 * `MessageRow` must be renamed in them too.
 */
import { ResultFilesCard } from '../files/ResultFilesCard'
import { AnswerFoot } from './AnswerFoot'
import { Avatar } from './Avatar'
import { MessageContent } from './MessageContent'
import type { MessageRow } from './messageRows'
import { SearchSourcesBar } from './sources/SearchSourcesBar'
import { ThinkingPanel } from './ThinkingPanel'
import { UserMessage } from './UserMessage'
import './messages.css'

/** Renders one row of a message. */
export function ChatMessageItem({ row }: { row: MessageRow }) {
  switch (row.kind) {
    case 'avatar':
      return <Avatar isUser={row.message.role === 'user'} />
    case 'said':
      return <UserMessage {...row} />
    case 'thoughts':
      return <ThinkingPanel {...row} />
    case 'answer':
      return <MessageContent {...row} />
    case 'sources':
      return <SearchSourcesBar {...row} />
    case 'files':
      return <ResultFilesCard files={row.message.generatedFiles ?? []} />
    case 'foot':
      return <AnswerFoot {...row} />
  }
}

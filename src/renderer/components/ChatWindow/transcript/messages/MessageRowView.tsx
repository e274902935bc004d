import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { RunFiles } from '../files/RunFiles'
import { AnswerFoot } from './AnswerFoot'
import type { MessageRow } from './messageRows'
import './messages.css'

export function MessageRowView({ row }: { row: MessageRow }) {
  switch (row.kind) {
    case 'said':
      return <p>{row.message.content}</p>
    case 'answer':
      return <StreamingMarkdown text={row.message.content} />
    case 'files':
      return <RunFiles files={row.message.generatedFiles ?? []} />
    case 'foot':
      return <AnswerFoot {...row} />
  }
}

import { Markdown } from '../../../Markdown/Markdown'
import type { MessageRow } from './messageRows'

export function MessageRowView({ kind, message }: MessageRow) {
  return kind === 'said' ? <p>{message.content}</p> : <Markdown text={message.content} />
}

/*
 * Shows the live text of an answer at a reading pace, wrapped in its citations.
 */
import type { ChatMessage } from '../../../../../shared/conversation'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { usePacedText } from '../parts/usePacedText'
import { Citations } from './sources/Citations'

/** The text of an answer. */
export function MessageContent({ message: stored }: { message: ChatMessage }) {
  const message = useAnswer(stored)
  const { content, isStreaming = false } = message
  const text = usePacedText(content, isStreaming)
  if (!text) return null
  // The paced text can lag behind after the stream has ended, so the Markdown counts as streaming
  // until both texts are equal.
  return (
    <Citations message={message}>
      <StreamingMarkdown text={text} isStreaming={isStreaming || text !== content} />
    </Citations>
  )
}

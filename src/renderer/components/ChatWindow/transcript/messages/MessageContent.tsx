import { useMemo } from 'react'
import type { ChatMessage } from '../../../../../shared/conversation'
import { stripToolCallJson } from '../../../../../shared/text/stripToolCallJson'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { usePacedText } from '../parts/usePacedText'
import { Citations } from './sources/Citations'

/** All other texts need not be searched at every piece. */
const mayHoldCall = /"(?:tool_calls|tool|name|function)"/

/** The words of an answer. */
export function MessageContent({ message: stored }: { message: ChatMessage }) {
  const message = useAnswer(stored)
  const { content, isStreaming = false } = message
  const text = usePacedText(content, isStreaming)
  const shown = useMemo(() => (mayHoldCall.test(text) ? stripToolCallJson(text) : text), [text])
  if (!shown) return null
  return (
    <Citations message={message}>
      <StreamingMarkdown text={shown} isStreaming={isStreaming || text !== content} />
    </Citations>
  )
}

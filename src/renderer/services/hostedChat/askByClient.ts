/*
 * Asks a model through the main process and returns the complete answer, while pieces of it go to
 * the callbacks as they arrive. The stream's ID ties together the request, its pieces and the
 * signal to stop.
 */
import type { AskedMessage } from '../../../shared/hostApi/chat'
import type { ModelChoice } from '../../../shared/hostApi/models'
import type { HostedChatOptions } from './sendHostedChat'
import { untilStopped } from './untilStopped'

/** Has the main process ask a model service, in whatever protocol that speaks. */
export async function askByClient(
  messages: AskedMessage[],
  model: ModelChoice,
  { signal, onDelta, onThinking, onStatus, onUsage }: HostedChatOptions,
): Promise<string> {
  const streamId = `stream_${Date.now()}_${Math.random().toString(36).slice(2)}`
  let reasoning = ''
  // Listening starts before the request is sent, so that no early piece is missed.
  const stopListening = hostApi.chat.onPiece((piece) => {
    // Pieces of other streams arrive here too.
    if (piece.streamId !== streamId) return
    const { content, thinking, status } = piece
    if (status) onStatus?.(status)
    // Passes on all reasoning so far, whereas `onDelta` gets only the new text.
    if (thinking) onThinking?.((reasoning += thinking))
    if (content) onDelta?.(content)
  })
  const stop = () => void hostApi.chat.stopStream(streamId)
  try {
    const reply = await untilStopped(hostApi.chat.sendStream({ ...model, messages, streamId }), signal, stop)
    if (!reply.success) throw new Error(reply.error)
    const { content, tokenUsage } = reply.data
    if (tokenUsage) onUsage?.(tokenUsage)
    return content
  } finally {
    stopListening()
  }
}

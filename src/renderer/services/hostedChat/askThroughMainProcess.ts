/*
 * Streams an answer through the main process: pieces arrive through a listener and go to the
 * callbacks, while the final reply supplies the returned text, the token usage and the reason for
 * a cut. Both belong together through a stream ID made here. The listener lives exactly as long as
 * the request.
 */
import type { ChatRequestMessage, ChatRequest } from '../../../shared/hostApi/chat'
import { type ChatSwitches, describeChatSwitches } from '../../../shared/models/chatSwitches'
import type { ModelChoice } from '../../../shared/hostApi/models'
import type { HostedChatOptions } from './sendHostedChat'
import { orAborted } from './orAborted'

/** Sends a chat request to a model service through the main process, which supports all protocols. */
export async function askThroughMainProcess(
  messages: ChatRequestMessage[],
  model: ModelChoice,
  options: HostedChatOptions,
): Promise<string> {
  const { signal, onDelta, onThinking, onStatus, onUsage, onCutShort } = options
  const streamId = `stream_${Date.now()}_${Math.random().toString(36).slice(2)}`
  const request = withSwitches({ ...model, messages }, options)
  let reasoning = ''
  // Listening starts before the request is sent, so that the first pieces aren't lost. Pieces of
  // other streams running at the same time arrive here too and are skipped.
  const stopListening = hostApi.chat.onPiece((piece) => {
    if (piece.streamId !== streamId) return
    const { content, thinking, status } = piece
    if (status) onStatus?.(status)
    if (thinking) onThinking?.((reasoning += thinking))
    if (content) onDelta?.(content)
  })
  // Used only on abort: it tells the main process to stop, without waiting for its reply.
  const stop = () => void hostApi.chat.stopStream(streamId)
  try {
    const reply = await orAborted(hostApi.chat.sendStream({ ...request, streamId }), signal, stop)
    if (!reply.success) throw new Error(reply.error)
    const { content, tokenUsage, cutReason } = reply.data
    if (tokenUsage) onUsage?.(tokenUsage)
    if (cutReason) onCutShort?.(cutReason)
    // The text comes from the reply and isn't put together from the pieces.
    return content
  } finally {
    // Runs after success, failure and abort alike; otherwise each request would leave a listener
    // behind.
    stopListening()
  }
}

function withSwitches(request: ChatRequest, switches: ChatSwitches): ChatRequest {
  const instructions = describeChatSwitches(switches)
  return {
    ...request,
    // Append the instructions to the first message, because some services accept only one system message.
    messages: request.messages.map((message, at) =>
      at === 0 && instructions ? { ...message, content: `${message.content}\n\n${instructions}` } : message,
    ),
  }
}

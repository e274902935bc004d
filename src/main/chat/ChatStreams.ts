/*
 * Answers chat requests from a window, either in one result or piece by piece while the model is
 * still writing. Both ways go through the same function, which picks a provider, prepares files
 * and images, and repeats a request that is too long with fewer messages. A streamed request also
 * keeps an abort controller under its window and stream id, so that a stop call or a closed or
 * reloaded window can end it. Errors thrown while answering come back as failure results.
 */
import type { AnswerPiece, ChatApi, ChatRequest } from '../../shared/hostApi/chat'
import { cutReason } from '../../shared/models/cutReason'
import { failure } from '../../shared/result'
import { TextBatcher } from '../base/text/TextBatcher'
import type { Bridge } from '../bridge/bridge'
import type { ShellWindow } from '../bridge/ShellWindow'
import { withOwnFiles } from '../cloud/local/chat/attachments'
import { modelRegistry } from '../models/choice/modelRegistry'
import { explainModelFailure, explainRetryWait, ModelError } from '../models/request/ModelError'
import { imageProblem } from '../models/request/imageProblem'
import { imagesOf } from '../models/request/messageContent'
import { withoutImages } from '../models/request/refusedImages'
import type { ChatOptions, ChatResult, LLMMessage, LLMProvider } from '../models/request/types'

/** Answers chat messages without tools or a task. */
export class ChatStreams {
  /**
   * Holds an entry only while its stream runs: it is set before the request starts and deleted
   * when the request ends, so stopping a finished or unknown stream does nothing.
   */
  private readonly streams = new Map<string, AbortController>()

  constructor(private readonly bridge: Bridge) {}

  readonly handlers: Pick<ChatApi, 'send' | 'sendStream' | 'stopStream'> = {
    send: (request) => answer(request),
    sendStream: (request) => this.stream(request),
    stopStream: async (streamId) => {
      const window = this.bridge.callingWindow()
      if (window) this.streams.get(keyOf(window, streamId))?.abort()
    },
  }

  private async stream({ streamId, ...request }: Parameters<ChatApi['sendStream']>[0]) {
    const window = this.bridge.callingWindow()
    if (!window) return failure('没有窗口在等这个回答')
    const key = keyOf(window, streamId)
    const abort = new AbortController()
    this.streams.set(key, abort)
    // Closing the window ends the request too, since nobody is left to read the answer.
    const stopListening = window.onClosed(() => abort.abort())
    const sendToPage = (piece: Omit<AnswerPiece, 'streamId'>) => {
      const hasArrived = this.bridge.send(window, 'chat', 'onPiece', { streamId, ...piece })
      if (!hasArrived) abort.abort() // the page was reloaded, so the rest of the answer isn't needed
    }
    const pieces = new TextBatcher((text, kind) => sendToPage({ [kind]: text }))
    sendToPage({ status: '正在等待模型响应…' })
    try {
      // The await matters: without it, the finally block would run at once and drop the controller
      // while the answer is still arriving.
      return await answer(request, {
        signal: abort.signal,
        onStream: (content) => pieces.add(content, 'content'),
        onThinking: (thinking) => pieces.add(thinking, 'thinking'),
        onRetryWait(wait) {
          // Sends the text collected so far before the status, so that the page receives both in
          // the order they occurred.
          pieces.flush()
          sendToPage({ status: explainRetryWait(wait) })
        },
      })
    } finally {
      // Text still in the batcher goes out before the result is returned, also after a failure.
      pieces.flush()
      stopListening()
      this.streams.delete(key)
    }
  }
}

/** Returns a unique key. Ids are assigned by the page, so two windows can use the same one. */
const keyOf = (window: ShellWindow, streamId: string): string => `${window.id}:${streamId}`

async function answer(
  { messages, ...choice }: ChatRequest,
  options: ChatOptions = {},
): ReturnType<ChatApi['send']> {
  try {
    const client = modelRegistry.createProvider(choice)
    const asked = removeUnsupportedImages(client, await withOwnFiles(messages, !imageProblem(client.config)))
    const { content, tokenUsage, finishReason } = await chatWithRetry(client, asked, options)
    return { success: true, data: { content, tokenUsage, cutReason: cutReason(finishReason) } }
  } catch (error) {
    return failure(explainModelFailure(error) ?? error, '模型没有回答')
  }
}

/**
 * Removes images from earlier messages if the model doesn't support images. Throws if the newest message contains
 * one.
 */
function removeUnsupportedImages({ config }: LLMProvider, messages: LLMMessage[]): LLMMessage[] {
  const problem = imageProblem(config)
  if (!problem) return messages
  // With an empty list, slice(-1) is empty too, so nothing is thrown.
  if (messages.slice(-1).some(hasImages)) throw new Error(problem)
  return messages.map(withoutImages)
}

const hasImages = (message: LLMMessage): boolean => imagesOf(message).length > 0

/** Sends the messages. If they are too long, repeats the request without the older half. */
async function chatWithRetry(
  client: LLMProvider,
  messages: LLMMessage[],
  options: ChatOptions,
): Promise<ChatResult> {
  try {
    return await client.chat(messages, options)
  } catch (error) {
    const fewer = error instanceof ModelError && reduceMessages(messages, error)
    if (!fewer) throw error
    // This ends because each round drops at least one message and fewer than two are never cut.
    // With 5 messages besides the system ones, the rounds send 5, then 2, then 1; if that is still
    // too long, the error is thrown.
    return chatWithRetry(client, fewer, options)
  }
}

/** Returns fewer messages for a repeated request; undefined if that makes no sense. */
function reduceMessages(messages: LLMMessage[], error: ModelError): LLMMessage[] | undefined {
  if (error.isMidAnswer) return undefined
  const said = messages.filter(({ role }) => role !== 'system')
  if (error.failure !== 'length' || said.length < 2) return undefined
  // Rounds up, so 3 of 5 are forgotten. The set compares objects, not text, so a later message
  // with the same words stays, as do system messages.
  const forgotten = new Set(said.slice(0, Math.ceil(said.length / 2)))
  return messages.filter((message) => !forgotten.has(message))
}

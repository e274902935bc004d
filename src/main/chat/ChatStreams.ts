import type { AnswerPiece, ChatApi, ChatRequest } from '../../shared/hostApi/chat'
import { failure } from '../../shared/result'
import type { Bridge } from '../bridge/bridge'
import type { ShellWindow } from '../bridge/ShellWindow'
import { withOwnFiles } from '../cloud/local/attachments'
import { modelRegistry } from '../models/choice/modelRegistry'
import { explainModelFailure, explainRetryWait, ModelError } from '../models/request/ModelError'
import { imageProblem } from '../models/request/imageProblem'
import { imagesOf, textOf } from '../models/request/messageContent'
import type { ChatOptions, ChatResult, LLMMessage, LLMProvider } from '../models/request/types'

/** Answers to conversations, without tools and without a task. */
export class ChatStreams {
  private readonly streams = new Map<string, AbortController>()

  constructor(private readonly bridge: Bridge) {}

  readonly answers: Pick<ChatApi, 'send' | 'sendStream' | 'stopStream'> = {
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
    const stopListening = window.onClosed(() => abort.abort())
    const tell = (piece: Omit<AnswerPiece, 'streamId'>) => {
      const hasArrived = this.bridge.send(window, 'chat', 'onPiece', { streamId, ...piece })
      if (!hasArrived) abort.abort() // the page was reloaded: nobody waits for the rest
    }
    tell({ status: '正在等待模型响应…' })
    try {
      return await answer(request, {
        signal: abort.signal,
        stream: true,
        onStream: (content) => tell({ content }),
        onThinking: (thinking) => tell({ thinking }),
        onRetryWait: (wait) => tell({ status: explainRetryWait(wait) }),
      })
    } finally {
      stopListening()
      this.streams.delete(key)
    }
  }
}

/** Ids are the pages' own, so two windows may use the same one. */
const keyOf = (window: ShellWindow, streamId: string): string => `${window.id}:${streamId}`

async function answer(
  { messages, ...choice }: ChatRequest,
  options: ChatOptions = {},
): ReturnType<ChatApi['send']> {
  try {
    const client = modelRegistry.createProvider(choice)
    const asked = readableBy(client, withOwnFiles(messages))
    const { content, tokenUsage } = await chatWithNewest(client, asked, options)
    return { success: true, data: { content, tokenUsage } }
  } catch (error) {
    return failure(explainModelFailure(error) ?? error, '模型没有回答')
  }
}

/** Images of earlier questions don't keep a model that sees none from answering further ones. */
function readableBy({ config }: LLMProvider, messages: LLMMessage[]): LLMMessage[] {
  const problem = imageProblem(config)
  if (!problem) return messages
  if (messages.slice(-1).some((question) => imagesOf(question).length > 0)) throw new Error(problem)
  return messages.map((message) => ({ ...message, content: textOf(message) }))
}

/** What was said first gives way when a conversation is too long for the model. */
async function chatWithNewest(
  client: LLMProvider,
  messages: LLMMessage[],
  options: ChatOptions,
): Promise<ChatResult> {
  try {
    return await client.chat(messages, options)
  } catch (error) {
    const isTooLong = error instanceof ModelError && error.failure === 'length'
    const said = messages.filter(({ role }) => role !== 'system')
    if (!isTooLong || said.length < 2) throw error
    const forgotten = new Set(said.slice(0, Math.ceil(said.length / 2)))
    return chatWithNewest(
      client,
      messages.filter((message) => !forgotten.has(message)),
      options,
    )
  }
}

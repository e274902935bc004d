import { estimateTokens } from '../../../shared/models/estimateTokens'
import { shortenTexts } from '../../base/text/shortenTexts'
import { callArguments } from './callArguments'
import type { LLMMessage, OfferedTool } from './types'
import { tokensOf } from './usage'

export interface Fitted {
  messages: LLMMessage[]
  size: number
}

type Shorten = (message: LLMMessage) => LLMMessage

/** How much longer than estimated a request may be. */
const estimateMargin = 1.1

/**
 * Steps that shorten a conversation, applied in order until the request takes no more than `share` of its room.
 * The newest messages are shortened last, because the model is working with them.
 */
const shorteningSteps: { share: number; untouched: number; shorten: Shorten }[] = [
  { share: 0.85, untouched: 8, shorten: (message) => withShorterResult(message, 400) },
  { share: 0.85, untouched: 8, shorten: withShorterCalls },
  { share: 1, untouched: 0, shorten: (message) => withShorterResult(message, 4000) },
  { share: 1, untouched: 2, shorten: (message) => withShorterResult(message, 400) },
  { share: 1, untouched: 2, shorten: withShorterCalls },
]

/** The number of tokens that a model can read at once. Shortens long conversations so that they fit. */
export class ContextWindow {
  /** Keeps shortened messages unchanged in later requests, so that services can use their caches. */
  private readonly shortened = new WeakMap<LLMMessage, LLMMessage>()

  /** `length` is in tokens; Infinity if it is unknown. */
  constructor(public length: number) {}

  /** Shortens the messages as far as needed. If that isn't enough, the resulting `size` exceeds `length`. */
  fit(messages: LLMMessage[], tools: OfferedTool[]): Fitted {
    const fitted = messages.map((message) => this.shortened.get(message) ?? message)
    let size = sizeOf(fitted, tools)
    if (size <= this.roomForRequest) return { messages: fitted, size }
    for (const { share, untouched, shorten } of shorteningSteps) {
      for (let at = 0; at < fitted.length - untouched && size > this.roomForRequest * share; at++) {
        const [before, original] = [fitted[at]!, messages[at]!]
        const after = shorten(before)
        size += tokensOf(after) - tokensOf(before)
        fitted[at] = after
        this.shortened.set(original, after)
      }
    }
    return { messages: fitted, size }
  }

  /** Returns the tokens that are left for messages, besides the tools and the answer. */
  roomForMessages(tools: OfferedTool[]): number {
    return this.roomForRequest - sizeOf([], tools)
  }

  private get roomForRequest(): number {
    return (this.length - this.roomForAnswer) / estimateMargin
  }

  private get roomForAnswer(): number {
    return Math.min(4096, this.length / 8)
  }

  /** Returns the tokens that are left for the answer. Some services reject a request that asks for more. */
  roomAfter({ size }: Fitted): number {
    return Math.max(1024, Math.floor(this.length - size * estimateMargin))
  }

  /**
   * Lowers the length after the service has rejected a request as too long. Returns whether it can be shortened
   * further.
   */
  shrink({ size }: Fitted, messages: LLMMessage[], tools: OfferedTool[]): boolean {
    this.length = Math.min(this.length, size) * 0.9
    return this.fit(messages, tools).size < size
  }
}

function withShorterResult(message: LLMMessage, length: number): LLMMessage {
  const { role, content } = message
  if (role !== 'tool' || typeof content !== 'string' || content.length <= length + 20) return message
  return { ...message, content: `${content.slice(0, length)}…（太长，后面省略）` }
}

function withShorterCalls(message: LLMMessage): LLMMessage {
  if (!message.tool_calls?.some((call) => call.function.arguments.length > 1000)) return message
  const calls = message.tool_calls.map((call) => {
    const args = JSON.stringify(shortenTexts(callArguments(call).fields, 400))
    return { ...call, function: { ...call.function, arguments: args } }
  })
  return { ...message, tool_calls: calls, thinking: undefined } // signed thinking belongs to the calls as they were
}

const tokensOfTools = new WeakMap<OfferedTool, number>()

/** Returns the estimated size in tokens. */
export function sizeOf(messages: LLMMessage[], tools: OfferedTool[]): number {
  let size = 0
  for (const message of messages) size += tokensOf(message)
  for (const tool of tools) {
    const tokens = tokensOfTools.get(tool) ?? estimateTokens(JSON.stringify(tool))
    tokensOfTools.set(tool, tokens)
    size += tokens
  }
  return size
}

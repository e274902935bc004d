import type { ChatMessage } from '../../../../shared/conversation'
import { estimateTokens } from '../../../../shared/models/estimateTokens'
import { modelFacts, type ModelFacts } from '../../../../shared/models/models'

/** The context length that is assumed for unknown models. */
const DEFAULT_CONTEXT_LENGTH = 500_000

/** Returns a model's context length in tokens. `facts` are the properties that the user has entered. */
export const contextLengthOf = (model: string, facts?: ModelFacts): number =>
  facts?.contextLength || modelFacts(model).contextLength || DEFAULT_CONTEXT_LENGTH

/** Returns the last messages that fit into the given number of tokens, and always at least the very last one. */
export function lastMessagesWithin(length: number, messages: ChatMessage[]): ChatMessage[] {
  let tokens = 0
  const tooFar = messages.findLastIndex((message) => (tokens += tokensOf(message)) > length)
  return messages.slice(Math.min(tooFar + 1, messages.length - 1))
}

const estimates = new WeakMap<ChatMessage, number>()

/** Estimates a message's tokens. The result is cached, because messages are immutable. */
export function tokensOf(message: ChatMessage): number {
  const tokens = estimates.get(message) ?? estimateTokens(message.content) + tokensOfFiles(message)
  estimates.set(message, tokens)
  return tokens
}

/** Returns the tokens of attached text files, which are sent completely with each request. */
const tokensOfFiles = ({ files = [] }: ChatMessage): number =>
  files.reduce((sum, { type, content }) => sum + (type === 'image' ? 0 : estimateTokens(content ?? '')), 0)

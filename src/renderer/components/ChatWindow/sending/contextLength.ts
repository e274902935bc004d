import type { ChatMessage } from '../../../../shared/conversation'
import { estimateTokens } from '../../../../shared/models/estimateTokens'
import { modelFacts, type ModelFacts } from '../../../../shared/models/models'

/** For a model of which nothing is known. */
const USUAL_LENGTH = 500_000

/** How many tokens a model can read at once. `facts`: what its user has said of it. */
export const contextLengthOf = (model: string, facts?: ModelFacts): number =>
  facts?.contextLength || modelFacts(model).contextLength || USUAL_LENGTH

/** The last messages, as many as go into so many tokens, and the very last in any case. */
export function lastWithin(length: number, messages: ChatMessage[]): ChatMessage[] {
  let tokens = 0
  const tooFar = messages.findLastIndex((message) => (tokens += tokensOf(message)) > length)
  return messages.slice(Math.min(tooFar + 1, messages.length - 1))
}

const estimates = new WeakMap<ChatMessage, number>()

/** A message that has changed is another one: each is counted once. */
export function tokensOf(message: ChatMessage): number {
  const tokens = estimates.get(message) ?? estimateTokens(message.content) + tokensOfFiles(message)
  estimates.set(message, tokens)
  return tokens
}

/** Texts go along whole, each time. */
const tokensOfFiles = ({ files = [] }: ChatMessage): number =>
  files.reduce((sum, { type, content }) => sum + (type === 'image' ? 0 : estimateTokens(content ?? '')), 0)

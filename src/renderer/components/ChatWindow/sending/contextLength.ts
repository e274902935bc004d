import type { ChatMessage } from '../../../../shared/conversation'
import type { ModelChoice } from '../../../../shared/hostApi/models'
import { estimateTokens } from '../../../../shared/models/estimateTokens'

/** The context length that is assumed for unknown models. */
const DEFAULT_CONTEXT_LENGTH = 500_000
/** How much of the context the attached texts of one message may take. */
const MAX_SHARE_OF_FILES = 0.6

/** Returns a model's context length in tokens. */
export const contextLengthOf = async (model: ModelChoice): Promise<number> =>
  (await hostApi.models.contextLength(model).catch(() => undefined)) ?? DEFAULT_CONTEXT_LENGTH

/**
 * Returns the last messages that fit into the given number of tokens, and always at least the very last one. Long
 * attached texts are cut.
 */
export function lastMessagesWithin(length: number, messages: ChatMessage[]): ChatMessage[] {
  let tokens = 0
  const tooFar = messages.findLastIndex((message) => (tokens += tokensOf(message, length)) > length)
  return messages
    .slice(Math.min(tooFar + 1, messages.length - 1))
    .map((message) => withShortFiles(message, length))
}

function withShortFiles(message: ChatMessage, length: number): ChatMessage {
  const share = (length * MAX_SHARE_OF_FILES) / estimate(message).files
  if (share >= 1) return message
  const files = message.files?.map((file) => {
    if (file.type === 'image' || !file.content) return file
    const shown = file.content.slice(0, file.content.length * share)
    const left = file.content.length - shown.length
    return { ...file, content: `${shown}\n（后面还有 ${left} 字，这里没有附上）` }
  })
  return { ...message, files }
}

/** Returns the tokens that a message takes in a request to a model with this context length. */
export function tokensOf(message: ChatMessage, length: number): number {
  const { text, files } = estimate(message)
  return text + Math.min(files, length * MAX_SHARE_OF_FILES)
}

interface Estimate {
  text: number
  /** The tokens of all attached text files. */
  files: number
}

const estimates = new WeakMap<ChatMessage, Estimate>()

/** The result is cached, because messages are immutable. */
function estimate(message: ChatMessage): Estimate {
  const known = estimates.get(message)
  if (known) return known
  const texts = (message.files ?? []).flatMap(({ type, content }) =>
    type === 'image' ? [] : (content ?? ''),
  )
  const result = {
    text: estimateTokens(message.content),
    files: texts.reduce((sum, text) => sum + estimateTokens(text), 0),
  }
  estimates.set(message, result)
  return result
}

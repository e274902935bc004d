import type { TokenUsage } from '../../../../shared/agent/usage'
import { taskIdOf, type ChatMessage, type ConversationPart } from '../../../../shared/conversation'
import type { ModelChoice } from '../../../../shared/hostApi/models'
import { estimateTokens } from '../../../../shared/models/estimateTokens'

/** The context length that is assumed for questions to unknown models. */
const DEFAULT_CONTEXT_LENGTH = 500_000
/** How much of the context the attached texts of one message may take. */
const MAX_SHARE_OF_FILES = 0.6

/** Returns a model's context length in tokens. */
export const contextLengthOf = async (
  model: ModelChoice,
  assumed = DEFAULT_CONTEXT_LENGTH,
): Promise<number> => (await hostApi.models.contextLength(model).catch(() => undefined)) ?? assumed

/**
 * Estimates the tokens of a conversation's next request: those of the latest one, as its answer or task has reported
 * them, and of the messages since. Without a report, messages that aren't loaded count like the loaded ones.
 */
export function nextRequestTokens(
  { messages, earlier }: Pick<ConversationPart, 'messages' | 'earlier'>,
  length: number,
  tokensOfTask: (taskId: string) => number | undefined,
): number {
  const reportedBy = (message: ChatMessage) =>
    tokensOfTask(taskIdOf(message) ?? '') ?? tokensOfAnswer(message.tokenUsage)
  const at = messages.findLastIndex((message) => reportedBy(message) > 0)
  const since = messages.slice(at + 1).reduce((sum, message) => sum + tokensOf(message, length), 0)
  const total =
    at < 0 ? since * (1 + earlier / Math.max(1, messages.length)) : reportedBy(messages[at]!) + since
  return Math.min(total, length)
}

/** Returns the tokens of the request for an answer, together with the answer; 0 if the service hasn't counted them. */
function tokensOfAnswer(usage?: TokenUsage): number {
  if (!usage || usage.estimated) return 0
  return (usage.lastPrompt ?? usage.prompt) + usage.completion
}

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

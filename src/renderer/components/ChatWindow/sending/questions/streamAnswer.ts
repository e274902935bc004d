/*
 * Streams one model answer into a chat message and completes it with its token usage and duration.
 * The history becomes a model request, and the callbacks given to sendHostedChat change the
 * message through edit while text, thinking and references come in. A corrected answer and the
 * reported usage wait in local variables, which are read after the request has resolved. If the
 * request fails or the answer is blank, the error goes to the caller and no usage is recorded.
 */
import type { TokenUsage } from '../../../../../shared/agent/usage'
import type { ChatMessage } from '../../../../../shared/conversation'
import type { ModelChoice } from '../../../../../shared/hostApi/models'
import { estimateTokens } from '../../../../../shared/models/estimateTokens'
import { canSearch } from '../../../../services/models/chosenModel'
import { sendHostedChat } from '../../../../services/hostedChat/sendHostedChat'
import type { EditMessage } from '../../../../stores/answers/writeAnswer'
import { changeConversation } from '../../../../stores/conversations/conversationStore'
import { isSwitchedOn } from '../../state/switches'
import { questionMessages } from './questionMessages'
import { recordUsage } from '../../../../stores/recordUsage'

interface StreamRequest {
  conversationId: string
  /** The question and the messages before it. */
  history: ChatMessage[]
  model: ModelChoice
  edit: EditMessage
  setStatus(status?: string): void
  signal: AbortSignal
}

/** Requests an answer from the model and adds its text to the message as it arrives. */
export async function streamAnswer({
  conversationId,
  history,
  model,
  edit,
  setStatus,
  signal,
}: StreamRequest): Promise<void> {
  const begun = Date.now()
  let [text, corrected] = ['', '']
  let thinkingSince: number | undefined
  let usage: TokenUsage | undefined
  const whole = await sendHostedChat(await questionMessages(history), model, {
    signal,
    deepThink: isSwitchedOn('deepThink'),
    search: canSearch() && isSwitchedOn('search'),
    onStatus: setStatus,
    onDelta(piece) {
      // The status is cleared while text is still empty, so this check must come before the piece
      // is added.
      if (!text) setStatus()
      text += piece
      edit((message) => ({ ...message, content: text, ...thinkingTime(message, thinkingSince) }))
    },
    onThinking(thinking) {
      if (!thinkingSince) setStatus()
      // Keeps the time of the first thinking text. The first answer piece computes thinkingSeconds
      // from it, and later pieces leave that value alone.
      thinkingSince ??= Date.now()
      edit((message) => ({ ...message, thinking }))
    },
    onThinkingBlocks: (thinkingBlocks, thinkingSeconds) =>
      edit((message) => ({
        ...message,
        ...(thinkingBlocks.length > 0 && { thinkingBlocks }),
        ...(thinkingSeconds > 0 && { thinkingSeconds }),
      })),
    onTitle: (title) => changeConversation(conversationId, (conversation) => ({ ...conversation, title })),
    onReferences(references, correctedAnswer) {
      // An empty correction does not erase an earlier one.
      corrected = correctedAnswer || corrected
      const sequentialRefMap = references.toSorted((one, other) => one.index - other.index)
      if (references.length > 0) edit((message) => ({ ...message, sequentialRefMap }))
    },
    onUsage: (counted) => (usage = counted),
    onCutShort: (cutReason) => edit((message) => ({ ...message, isCutShort: true, cutReason })),
  })
  // A correction wins over the complete text; the collected pieces are the last resort.
  const content = corrected || whole || text
  if (!content.trim()) throw new Error('模型没有给出回答')
  // A reported total of 0 counts as no report, so the usage is estimated.
  const tokenUsage = usage?.total ? usage : estimated(content)
  edit((message) => ({
    ...message,
    content,
    tokenUsage,
    tokenUsageEstimated: tokenUsage.estimated,
    durationMs: Date.now() - begun,
  }))
  recordUsage({ conversationId, modelId: model.model, tokenUsage })
}

/** Computes the thinking time for services that don't report it. */
const thinkingTime = ({ thinkingSeconds }: ChatMessage, since?: number) =>
  since && thinkingSeconds === undefined ? { thinkingSeconds: (Date.now() - since) / 1000 } : {}

/**
 * Covers the answer alone: 120 estimated tokens give prompt 0, completion 120 and total 120.
 */
function estimated(answer: string): TokenUsage {
  const completion = estimateTokens(answer)
  return { prompt: 0, completion, total: completion, estimated: true }
}

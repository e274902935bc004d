import type { SearchReference, ThinkingBlock } from '../../../shared/conversation'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { AskedMessage } from '../../../shared/hostApi/chat'
import type { ChatWishes } from '../../../shared/models/chatWishes'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { isVendorEndpoint } from '../serverApi'
import { askByClient } from './askByClient'
import { askBySocket } from './askBySocket'

export interface HostedChatOptions extends ChatWishes {
  signal?: AbortSignal
  /** Gets each new piece of the answer. */
  onDelta?(piece: string): void
  /** Gets all of the reasoning so far. */
  onThinking?(text: string): void
  onThinkingBlocks?(blocks: ThinkingBlock[], seconds: number): void
  /** A name for the conversation. */
  onTitle?(text: string): void
  /** The sources that the answer names, and the answer itself where the service has corrected it. */
  onReferences?(references: SearchReference[], correctedAnswer: string): void
  onUsage?(usage: TokenUsage): void
  /** The model may write no more at once: what there is ends in the middle. */
  onCutShort?(): void
  /** What is waited for. */
  onStatus?(text: string): void
}

/**
 * Answers the last of the messages; the others were said before it. The cloud service's own chat is asked directly,
 * every other model by the main process, which keeps its key. Fails with a text for the user.
 */
export function sendHostedChat(
  messages: AskedMessage[],
  model: ModelChoice,
  options: HostedChatOptions = {},
): Promise<string> {
  const isOwnChat = isVendorEndpoint(model.baseUrl ?? '') && !/^(?:GLM-|glm-|agnes-|auto$)/.test(model.model)
  return isOwnChat ? askBySocket(messages, options) : askByClient(messages, model, options)
}

import type { SearchReference, ThinkingBlock } from '../../../shared/conversation'
import type { TokenUsage } from '../../../shared/agent/usage'
import type { ChatRequestMessage } from '../../../shared/hostApi/chat'
import type { ChatSwitches } from '../../../shared/models/chatSwitches'
import type { ModelChoice } from '../../../shared/hostApi/models'
import { isVendorEndpoint } from '../serverApi'
import { askThroughMainProcess } from './askThroughMainProcess'
import { askCloudService } from './askCloudService'

export interface HostedChatOptions extends ChatSwitches {
  signal?: AbortSignal
  /** Called with each new piece of the answer. */
  onDelta?(piece: string): void
  /** Called with the whole reasoning so far. */
  onThinking?(text: string): void
  onThinkingBlocks?(blocks: ThinkingBlock[], seconds: number): void
  /** Called with a title for the conversation. */
  onTitle?(text: string): void
  /** Called with the answer's sources, and with a corrected answer if the service has one. */
  onReferences?(references: SearchReference[], correctedAnswer: string): void
  onUsage?(usage: TokenUsage): void
  /** Called if the answer stops in the middle because the model has reached its length limit. */
  onCutShort?(reason: string): void
  /** Called with a message while the request has to wait. */
  onStatus?(text: string): void
}

/**
 * Sends a conversation and returns the answer to its last message. The cloud service's own chat is called
 * directly, other models through the main process, which has their keys. Rejects with a message for the user.
 */
export function sendHostedChat(
  messages: ChatRequestMessage[],
  model: ModelChoice,
  options: HostedChatOptions = {},
): Promise<string> {
  const isOwnChat = isVendorEndpoint(model.baseUrl ?? '') && !/^(?:GLM-|glm-|agnes-|auto$)/.test(model.model)
  return isOwnChat ? askCloudService(messages, options) : askThroughMainProcess(messages, model, options)
}

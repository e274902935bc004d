import { ModelError } from '../../../models/request/ModelError'
import { countDown } from '../../../models/request/streamRequest'
import type { ChatOptions, ChatResult, LLMMessage, LLMProvider } from '../../../models/request/types'

/**
 * Retries a request once if the service didn't respond and the user hasn't seen any text. All other retries are made by
 * the model client.
 */
export async function callModelWithRetry(
  llmProvider: LLMProvider,
  messages: LLMMessage[],
  options: ChatOptions,
): Promise<ChatResult> {
  try {
    return await llmProvider.chat(messages, options)
  } catch (error) {
    if (!isSilentTimeout(error)) throw error
    await countDown(1000, options.signal, (secondsLeft) =>
      options.onRetryWait?.({ secondsLeft, failure: 'timeout' }),
    )
    return llmProvider.chat(messages, options)
  }
}

/** Whether the service sent nothing in time. A timeout that the service itself reports was already retried. */
function isSilentTimeout(error: unknown): boolean {
  if (!(error instanceof ModelError) || error.isMidAnswer) return false
  return error.failure === 'timeout' && error.status === undefined
}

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
  let hasBegun = false
  const noting = (report?: (piece: string) => void) => (piece: string) => {
    hasBegun = true
    report?.(piece)
  }
  const watched = {
    ...options,
    onStream: noting(options.onStream),
    onThinking: noting(options.onThinking),
  }
  try {
    return await llmProvider.chat(messages, watched)
  } catch (error) {
    if (hasBegun || !isSilentTimeout(error)) throw error
    await countDown(1000, options.signal, (secondsLeft) =>
      options.onRetryWait?.({ secondsLeft, failure: 'timeout' }),
    )
    return llmProvider.chat(messages, watched)
  }
}

/** Whether the service sent nothing in time. A timeout that the service itself reports was already retried. */
function isSilentTimeout(error: unknown): boolean {
  return error instanceof ModelError && error.failure === 'timeout' && error.status === undefined
}

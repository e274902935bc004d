import { ModelError } from '../../../models/request/ModelError'
import { countDown } from '../../../models/request/streamRequest'
import type { ChatOptions, ChatResult, LLMMessage, LLMProvider } from '../../../models/request/types'

/**
 * Asks once more when the service stayed silent, as long as the user has seen nothing of an answer. Every other repeat
 * is the model client's own.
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
    if (hasBegun || !isSilence(error)) throw error
    await countDown(1000, options.signal, (secondsLeft) =>
      options.onRetryWait?.({ secondsLeft, failure: 'timeout' }),
    )
    return llmProvider.chat(messages, watched)
  }
}

/** A timeout that the service itself reports has been repeated already. */
function isSilence(error: unknown): boolean {
  return error instanceof ModelError && error.failure === 'timeout' && error.status === undefined
}

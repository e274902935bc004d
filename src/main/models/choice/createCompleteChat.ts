import { connectionDialog } from '../../../shared/models/connectionDialog'
import { messageOf } from '../../../shared/result'
import type { CompleteChat, Connection } from '../../cloud/local/chat/connectedModel'
import { HttpError } from '../../cloud/local/routes'
import { readCompletionRequest } from '../protocols/readCompletionRequest'
import { chunkCallbacks, lastChunk, wholeCompletion } from '../protocols/writeCompletion'
import { imageProblem } from '../request/imageProblem'
import { imagesOf } from '../request/messageContent'
import { ModelError, type ModelFailure } from '../request/ModelError'
import type { LLMProvider } from '../request/types'
import { modelRegistry } from './modelRegistry'

/** Creates the function with which the cloud service inside the program calls the model that the user has connected. */
export function createCompleteChat(): CompleteChat {
  let current: { connection: string; client: LLMProvider } | undefined
  /** Returns the client of a connection. It is reused, because it learns how much its model can read. */
  const clientFor = (connection: Connection) => {
    const key = JSON.stringify(connection)
    if (current?.connection === key) return current.client
    // The caller of this service repeats a failed request itself, and shows the waiting time.
    const client = modelRegistry.createProvider(connection, { maxRetries: 0 })
    current = { connection: key, client }
    return client
  }

  return async (connection, request, { signal, onChunk }) => {
    const { messages, options } = readCompletionRequest(request)
    const { model } = connection
    try {
      const client = clientFor(connection)
      const problem = messages.some((message) => imagesOf(message).length > 0) && imageProblem(client.config)
      if (problem) throw new HttpError(400, problem)
      const streaming = onChunk && chunkCallbacks(model, onChunk)
      const result = await client.chat(messages, { ...options, ...streaming, signal })
      onChunk?.(lastChunk(result))
      return wholeCompletion(result)
    } catch (error) {
      signal.throwIfAborted()
      if (error instanceof HttpError) throw error
      throw refusalOf(error)
    }
  }
}

/** The HTTP statuses of failures for which the model's service has none, or one that would be misunderstood here. */
const ownStatuses: Partial<Record<ModelFailure, number>> = {
  timeout: 504,
  length: 400,
  key: 424, // 401 would mean a lost sign-in
}

/** Converts an error so that the client of this service can tell the user the same as if it had asked the model. */
function refusalOf(error: unknown): HttpError {
  if (!(error instanceof ModelError)) return new HttpError(424, messageOf(error))
  const { failure, detail, message, retryAfter } = error
  if (error.status === undefined && message.includes(connectionDialog)) return new HttpError(424, message) // no request sent
  const status = failure === 'key' ? undefined : error.status
  return new HttpError(status ?? ownStatuses[failure] ?? 502, detail || message, {
    code: failure,
    retryAfterSec: retryAfter === undefined ? undefined : Math.ceil(retryAfter / 1000),
  })
}

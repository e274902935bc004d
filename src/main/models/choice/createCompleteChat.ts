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
      throw refusalOf(error, connection)
    }
  }
}

/** The HTTP status for failures that occur without an answer from the model service. */
const ownStatuses: Partial<Record<ModelFailure, number>> = { timeout: 504, length: 400 }

/**
 * Converts an error. A rejected key of the model service gets another status, since 401 would mean a lost sign-in
 * here.
 */
function refusalOf(error: unknown, { baseUrl }: Connection): HttpError {
  if (!(error instanceof ModelError)) return new HttpError(424, messageOf(error))
  const { failure, status, retryAfter, message } = error
  const detail = error.detail || message
  if (status === undefined && message.includes(connectionDialog)) return new HttpError(424, message) // no request sent
  if (failure === 'key')
    return new HttpError(424, `模型服务拒绝了密钥，请在${connectionDialog}里检查：${detail}`)
  if (status === undefined && failure === 'unreachable')
    return new HttpError(502, `无法连接模型服务 ${new URL(baseUrl).host}：${detail}`)
  if (status === undefined) return new HttpError(ownStatuses[failure] ?? 502, detail)
  const wait = retryAfter === undefined ? undefined : { retryAfterSec: Math.ceil(retryAfter / 1000) }
  return new HttpError(status, `模型服务返回错误（HTTP ${status}）：${detail}`, wait)
}

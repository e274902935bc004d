/*
 * Matches requests to language servers with the replies that arrive later. Sending stores a
 * `settle` function under a new id, and a reply, time limit, cancellation, failed sending or ended
 * server calls it. Settling also removes the entry, so a reply that comes afterwards finds
 * nothing.
 */
import type { LspMessage } from '../../../shared/hostApi/lsp'

const ANSWER_MS = 10_000

export interface Request {
  method: string
  params: object
  timeoutMs?: number
  /** Cancels the request. */
  token?: { onCancellationRequested(listener: () => void): { dispose(): void } }
}

interface PendingRequest {
  sessionId: string
  settle(reply: Pick<LspMessage, 'result' | 'error'>): void
}

const pendingRequests = new Map<LspMessage['id'], PendingRequest>()
/** The main process uses ids from 10,001. */
let lastId = 100

/** Sends a request to a language server. Rejects with the server's error, or after a time limit. */
export function sendLspRequest<Answer>(sessionId: string, wanted: Request): Promise<Answer> {
  const { method, params, timeoutMs = ANSWER_MS, token } = wanted
  const id = ++lastId
  // Callers pass just the fields that vary; an object without an id is a notification.
  const send = (message: Partial<LspMessage>) => hostApi.lsp.send(sessionId, { jsonrpc: '2.0', ...message })
  return new Promise<Answer>((resolve, reject) => {
    const settle: PendingRequest['settle'] = ({ result, error }) => {
      clearTimeout(timer)
      cancelling?.dispose()
      pendingRequests.delete(id)
      if (error) reject(new Error(error.message || 'LSP error'))
      else resolve(result as Answer)
    }
    // Settles first, so the caller needn't wait for the server to confirm the cancellation.
    const abort = (message: string) => {
      settle({ error: { message } })
      void send({ method: '$/cancelRequest', params: { id } })
    }
    const timer = setTimeout(abort, timeoutMs, `LSP request ${method} timed out`)
    const cancelling = token?.onCancellationRequested(() => abort('cancelled'))
    pendingRequests.set(id, { sessionId, settle })
    // A request that could not be sent fails at once instead of waiting for the time limit.
    send({ id, method, params }).then(
      ({ success }) => success || settle({ error: { message: 'LSP session not ready' } }),
      (error: Error) => settle({ error }),
    )
  })
}

/**
 * Replies with an unknown id are ignored, such as those after a timeout.
 */
export function handleReply({ id, result, error }: LspMessage): void {
  pendingRequests.get(id)?.settle({ result, error })
}

/** Rejects all requests to a server that has ended. */
export function dropRequests(sessionId: string): void {
  // Settling deletes the entry during the loop, which a Map allows.
  for (const question of pendingRequests.values())
    if (question.sessionId === sessionId) question.settle({ error: { message: 'LSP session not ready' } })
}

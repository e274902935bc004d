import { setTimeout as delay } from 'node:timers/promises'
import { causeOf } from '../../../shared/result'
import { jsonBytes } from '../../base/text/jsonBytes'
import { codeOf } from '../../base/text/networkProblem'
import { fetchAnswer } from './fetchAnswer'
import { abortError, ModelError } from './ModelError'
import type { ChatOptions } from './types'

/** The state of an answer. After "finished", only the token count may follow. */
export type Progress = 'waiting' | 'answering' | 'finished' | 'ended'

interface StreamRequest {
  /** The name of the service, with which all error messages begin. */
  service: string
  url: string
  headers: Record<string, string>
  body: object
  signal: AbortSignal | undefined
  /** The maximum time without any data, in milliseconds. */
  timeoutMs: number
  /** How often to repeat a request after a temporary failure. With 0, a busy service isn't waited for either. */
  maxRetries: number
  onRetryWait: ChatOptions['onRetryWait']
  /** Receives each line of the answer that isn't blank. */
  readLine: (line: string) => Progress
  /** Called when the connection ends, for answers without an end marker. Returns whether the answer is complete. */
  isWhole?: () => boolean
  /** Whether the answer ends in an incomplete call at the moment. */
  isMidCall?: () => boolean
}

/** The maximum time between two pieces of a call. */
const MID_CALL_MS = 90_000
/** Some services leave the connection open after the last piece. */
const AFTER_FINISH_MS = 1_000

/**
 * The delays before a request is sent again to a busy service. Together they last a minute, since many accounts have a
 * limit of requests a minute. Services often name no delay, or one that is too short.
 */
const BUSY_DELAYS_MS = [1_000, 4_000, 15_000, 40_000]

/** The maximum total delay that a service can demand for a request. */
const LONGEST_WAIT_MS = 120_000

/** Sends a streamed request. It is repeated only if nothing of the answer has arrived. */
export async function streamRequest(request: StreamRequest): Promise<void> {
  let waited = 0
  for (let attempt = 0; ; attempt++) {
    const exchange = new RequestAttempt(request)
    try {
      return await exchange.run()
    } catch (error) {
      if (request.signal?.aborted) throw abortError()
      if (exchange.progress !== 'waiting' || !isTemporary(error)) throw error
      const { failure, retryAfter = 0 } = error
      const usual = failure === 'busy' ? BUSY_DELAYS_MS[attempt] : 1000 * 2 ** attempt
      const isOver = failure === 'busy' ? request.maxRetries === 0 : attempt >= request.maxRetries
      const wait = Math.max(retryAfter, usual ?? Infinity)
      if (isOver || waited + wait > LONGEST_WAIT_MS) throw error
      waited += wait
      await countDown(wait, request.signal, (secondsLeft) => request.onRetryWait?.({ secondsLeft, failure }))
    }
  }
}

/**
 * Whether a failure may be temporary. After a timeout, the request isn't repeated: the user has waited long enough, and
 * each try is paid for.
 */
function isTemporary(error: unknown): error is ModelError {
  if (!(error instanceof ModelError)) return false
  if (error.failure === 'unreachable') return error.status === undefined
  return error.failure === 'busy' || error.failure === 'server' || error.failure === 'broken'
}

/** Calls `report` every second with the remaining time. Aborting the signal ends the wait. */
export async function countDown(
  wait: number,
  signal: AbortSignal | undefined,
  report: (secondsLeft: number) => void,
): Promise<void> {
  for (let left = wait; left > 0; left -= 1000) {
    report(Math.ceil(left / 1000))
    await delay(Math.min(left, 1000), undefined, { signal }).catch(() => {
      throw abortError()
    })
  }
  report(0)
}

/** A single attempt, with its own connection and timeout. */
class RequestAttempt {
  progress: Progress = 'waiting'
  private readonly connection = new AbortController()
  private timer: NodeJS.Timeout | undefined
  private timedOut = false

  constructor(private readonly request: StreamRequest) {}

  async run(): Promise<void> {
    const { signal, service } = this.request
    const disconnect = () => this.connection.abort()
    if (signal?.aborted) throw abortError()
    signal?.addEventListener('abort', disconnect, { once: true })
    this.restartClock()
    try {
      await this.readLines(await this.open())
    } catch (error) {
      if (this.progress !== 'finished')
        throw this.timedOut
          ? new ModelError('timeout', `STREAM_TIMEOUT: ${service} 太久没有新的内容，已停止等待`)
          : error
    } finally {
      clearTimeout(this.timer)
      signal?.removeEventListener('abort', disconnect)
      if (this.progress !== 'ended') disconnect()
    }
    if (this.progress === 'waiting' || this.progress === 'answering')
      throw new ModelError('broken', `${service}: 网络连接在回答结束前断开`)
  }

  /** Restarts the timeout. Any data counts, since some services send blank lines while a request is queued. */
  private restartClock(): void {
    clearTimeout(this.timer)
    const { timeoutMs, isMidCall } = this.request
    const isFinished = this.progress === 'finished'
    const limit = isFinished ? AFTER_FINISH_MS : isMidCall?.() ? Math.min(MID_CALL_MS, timeoutMs) : timeoutMs
    this.timer = setTimeout(() => {
      this.timedOut = true
      this.connection.abort()
    }, limit)
  }

  private async open(): Promise<ReadableStream<Uint8Array>> {
    const { service, url, headers, body } = this.request
    const response = await fetchAnswer(service, url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...headers },
      body: jsonBytes(body, () => true),
      signal: this.connection.signal,
    })
    if (!response.body) throw new ModelError('broken', `${service}: 回答没有内容`)
    return response.body
  }

  private async readLines(body: ReadableStream<Uint8Array>): Promise<void> {
    const reader = body.getReader()
    const decoder = new TextDecoder()
    /** The pieces of the incomplete last line. They are joined only once, because a line can contain a whole file. */
    let pieces: string[] = []
    for (;;) {
      const { done, value } = await reader.read().catch((error: unknown) => {
        // Don't use the library's message: it may contain "aborted", which is reserved for a stop by the user.
        throw new ModelError(
          'broken',
          `${this.request.service}: 网络连接中途断开（${codeOf(causeOf(error))}）`,
        )
      })
      const [end = '', ...others] = decoder.decode(value, { stream: !done }).split('\n')
      pieces.push(end)
      const lines = others.length > 0 || done ? [pieces.join(''), ...others] : []
      if (lines.length > 0) pieces = done ? [] : [lines.pop() ?? '']
      for (const line of lines) {
        const text = line.trim()
        if (text) this.progress = this.request.readLine(text)
        if (this.progress === 'ended') return void this.readToEnd(reader)
      }
      if (done && this.request.isWhole?.()) this.progress = 'ended'
      if (done) return
      this.restartClock()
    }
  }

  /** Reads the response to its end, so that the next request can reuse the connection. */
  private async readToEnd(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<void> {
    const timer = setTimeout(() => this.connection.abort(), AFTER_FINISH_MS)
    try {
      while (!(await reader.read()).done);
    } catch {
      // the answer is complete, and only the connection is lost
    } finally {
      clearTimeout(timer)
    }
  }
}

import { setTimeout as delay } from 'node:timers/promises'
import { causeOf } from '../../../shared/result'
import { jsonBytes } from '../../base/text/jsonBytes'
import { codeOf } from '../../base/text/networkProblem'
import { fetchAnswer } from './fetchAnswer'
import { abortError, ModelError } from './ModelError'
import type { ChatOptions } from './types'

/** How far an answer has come. "finished": only its token count may follow. */
export type Progress = 'waiting' | 'answering' | 'finished' | 'ended'

interface StreamRequest {
  /** Begins the text of every failure. */
  service: string
  url: string
  headers: Record<string, string>
  body: object
  signal: AbortSignal | undefined
  /** Milliseconds to the first piece. */
  timeoutMs: number
  /** Repeated requests after a failure that may pass. A service that says how long to wait is asked more often. */
  maxRetries: number
  onRetryWait: ChatOptions['onRetryWait']
  /** Gets each line of the answer that is not blank. */
  readLine: (line: string) => Progress
  /** Asked when the connection ends, for an answer that says nothing of its own end. */
  isWhole?: () => boolean
}

const SILENCE_MS = 90_000
/** Some services leave the connection open after the last piece. */
const AFTER_FINISH_MS = 1_000

/** How long a service may have a request wait, over all its repeats. */
const LONGEST_WAIT_MS = 120_000

/** One streamed request. It is repeated only while nothing of the answer has arrived. */
export async function streamRequest(request: StreamRequest): Promise<void> {
  let waited = 0
  for (let attempt = 0; ; attempt++) {
    const exchange = new Exchange(request)
    try {
      return await exchange.run()
    } catch (error) {
      if (request.signal?.aborted) throw abortError()
      if (exchange.progress !== 'waiting' || !mayPass(error)) throw error
      const { failure, retryAfter } = error
      const wait = Math.max(retryAfter ?? 0, 1000 * 2 ** attempt)
      const mayRepeat =
        retryAfter === undefined
          ? attempt < request.maxRetries
          : request.maxRetries > 0 && waited + wait <= LONGEST_WAIT_MS
      if (!mayRepeat) throw error
      waited += wait
      await countDown(wait, request.signal, (secondsLeft) => request.onRetryWait?.({ secondsLeft, failure }))
    }
  }
}

/** A silent service is not asked again here: the caller has waited long enough to be told. */
function mayPass(error: unknown): error is ModelError {
  if (!(error instanceof ModelError)) return false
  if (error.failure === 'unreachable') return error.status === undefined
  if (error.failure === 'timeout') return error.status !== undefined
  return error.failure === 'busy' || error.failure === 'server' || error.failure === 'broken'
}

/** Tells every second how long a request still waits; a stop ends the wait. */
export async function countDown(
  wait: number,
  signal: AbortSignal | undefined,
  tell: (secondsLeft: number) => void,
): Promise<void> {
  for (let left = wait; left > 0; left -= 1000) {
    tell(Math.ceil(left / 1000))
    await delay(Math.min(left, 1000), undefined, { signal }).catch(() => {
      throw abortError()
    })
  }
  tell(0)
}

/** A single try, with its connection and its clock. */
class Exchange {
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

  /** Whatever arrives is a sign of life: some services send blank lines while a request waits its turn. */
  private restartClock(): void {
    clearTimeout(this.timer)
    const { progress } = this
    const limit =
      progress === 'waiting' ? this.request.timeoutMs : progress === 'finished' ? AFTER_FINISH_MS : SILENCE_MS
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
    /** Of the line that has not ended. A file may come in a single one: joined once, it costs no more the longer it gets. */
    let pieces: string[] = []
    for (;;) {
      const { done, value } = await reader.read().catch((error: unknown) => {
        // The library's own words may hold "aborted", which only a stop by the user may say.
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
        if (this.progress === 'ended') return void this.leave(reader)
      }
      if (done && this.request.isWhole?.()) this.progress = 'ended'
      if (done) return
      this.restartClock()
    }
  }

  /** A connection that is read to its end serves the next request, too, without greeting the service again. */
  private async leave(reader: ReadableStreamDefaultReader<Uint8Array>): Promise<void> {
    const timer = setTimeout(() => this.connection.abort(), AFTER_FINISH_MS)
    try {
      while (!(await reader.read()).done);
    } catch {
      // the answer is whole: only the connection is lost
    } finally {
      clearTimeout(timer)
    }
  }
}

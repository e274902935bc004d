/*
 * Fetches a web address for a page and passes the answer on in two stages. The call itself returns
 * the response head, and the body follows as events, closed by an end or an error. Each running
 * request has an `AbortController` in `streams`, triggered by the page's abort, its closing, or a
 * new request with the same id. The entry and the close listener are removed when forwarding
 * stops.
 */
import type { ProxyRequest, ProxyResponseHead } from '../../../shared/hostApi/ai'
import type { Answers, HostApi } from '../../../shared/hostApi/hostApi'
import { causeOf, failure } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'

/** Sends requests that a page may not send itself, and hands it the answer piece by piece. */
export class StreamProxy {
  private readonly streams = new Map<string, AbortController>()

  constructor(private readonly bridge: Bridge) {}

  readonly answers: Answers<HostApi['ai']> = {
    proxyRequest: (request) => this.send(request),
    abort: async (streamId) => {
      const window = this.bridge.callingWindow()
      if (window) this.streams.get(streamKey(window, streamId))?.abort()
    },
  }

  private async send(request: ProxyRequest): Promise<ProxyResponseHead> {
    const { streamId } = request
    const window = this.bridge.callingWindow()
    if (!window) return failedHead(streamId, undefined)
    const key = streamKey(window, streamId)
    const abort = new AbortController()
    this.streams.get(key)?.abort()
    this.streams.set(key, abort)
    const stopListening = window.onClosed(() => abort.abort())
    const end = () => {
      stopListening()
      // A request replaced under the same id finishes after its successor was stored, and must not
      // delete that entry.
      if (this.streams.get(key) === abort) this.streams.delete(key)
    }
    try {
      // An empty body becomes undefined, because `fetch` rejects a GET request with even an empty
      // string as its body.
      const response = await fetch(webAddress(request.url), {
        method: request.method,
        headers: request.headers,
        body: request.body || undefined,
        redirect: 'manual', // the page's key must not travel on to another address
        signal: abort.signal,
      })
      // Not awaited, so the page gets the head while the body is still arriving. Cleaning up waits
      // for the body, or the stream could no longer be aborted.
      void this.forward(window, streamId, response, abort.signal).finally(end)
      const { ok, status, statusText, headers } = response
      return { streamId, ok, status, statusText, headers: Object.fromEntries(headers) }
    } catch (error) {
      end()
      return failedHead(streamId, error)
    }
  }

  private async forward(window: ShellWindow, streamId: string, response: Response, signal: AbortSignal) {
    try {
      for await (const bytes of response.body ?? []) {
        // A chunk may split a multi-byte character, so the bytes travel as base64 rather than as
        // text.
        const chunk = Buffer.from(bytes as Uint8Array).toString('base64')
        const arrived = this.bridge.send(window, 'ai', 'onChunk', { streamId, chunk })
        // Leaving the loop also cancels the body, which stops the download.
        if (!arrived) return // the page was reloaded: nobody waits for the rest
      }
      if (!signal.aborted) this.bridge.send(window, 'ai', 'onEnd', { streamId })
    } catch (error) {
      // An aborted stream stays silent, as its id may already belong to a newer request.
      if (!signal.aborted) this.bridge.send(window, 'ai', 'onError', { streamId, error: textOf(error) })
    }
  }
}

/** Ids are the pages' own, so two windows may use the same one. */
function streamKey(window: ShellWindow, streamId: string): string {
  return `${window.id}:${streamId}`
}

function webAddress(text: string): URL {
  // Throws on text that isn't an absolute URL, which `send` also turns into a failed head.
  const url = new URL(text)
  if (url.protocol !== 'https:' && url.protocol !== 'http:') throw new Error(`不支持的地址：${text}`)
  return url
}

function failedHead(streamId: string, error: unknown): ProxyResponseHead {
  return { streamId, ok: false, status: 0, statusText: textOf(error), headers: {} }
}

function textOf(error: unknown): string {
  return failure(causeOf(error), 'Network error').error
}

import type { IncomingMessage, ServerResponse } from 'node:http'
import type { LocalAccount } from '../accounts/localAccounts'

/** A route of the service. The server checks `access` before it reads the request's body. */
export type Route = {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** The path. A segment such as ":id" matches any non-empty text. */
  path: string
  access: Access
} & (
  | { /** Handles the request. The returned value is sent as `data`. */ handle(call: Call): unknown }
  | {
      /** Handles the request and writes the response itself. */
      serve(call: Call): Promise<void> | void
      /** Returns the response body for an error if it differs from the default. */
      errorBody?(refusal: HttpError): unknown
    }
)

/**
 * Who may use a route. "open": everybody on this machine; "key": the program, with its client key; "account":
 * signed-in accounts; "both": needs the key and an account.
 */
export type Access = 'open' | 'key' | 'account' | 'both'

export interface Call {
  params: Record<string, string>
  query: URLSearchParams
  /** The calling account. Throws if the route's access doesn't require one. */
  account: LocalAccount
  readBody(): Promise<Record<string, unknown>>
  /** Aborted when the client disconnects. */
  signal: AbortSignal
  request: IncomingMessage
  response: ServerResponse
}

/** An error response with a status and message. */
export class HttpError extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly data?: { retryAfterSec?: number; code?: string },
  ) {
    super(message)
  }
}

export function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'Content-Type': 'application/json; charset=utf-8' })
  response.end(JSON.stringify(value))
}

export function sendHtml(response: ServerResponse, html: string, frameAncestors = "'none'"): void {
  const policy = `default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors ${frameAncestors}`
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', 'Content-Security-Policy': policy })
  response.end(html)
}

/** Starts an event stream and returns a function that sends one event. */
export function openEventStream(response: ServerResponse): (name: string, data: unknown) => void {
  response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' })
  response.flushHeaders()
  return (name, data) => response.write(`event: ${name}\ndata: ${JSON.stringify(data)}\n\n`)
}

/** Returns the values of the ":name" segments, or undefined if the path doesn't match. */
export function matchPath(pattern: string, path: string): Record<string, string> | undefined {
  const wanted = pattern.split('/')
  const given = path.split('/')
  if (wanted.length !== given.length) return undefined
  const params: Record<string, string> = {}
  for (const [index, segment] of wanted.entries()) {
    const text = given[index] ?? ''
    if (!segment.startsWith(':')) {
      if (segment !== text) return undefined
      continue
    }
    const value = decodeSegment(text)
    if (!value) return undefined
    params[segment.slice(1)] = value
  }
  return params
}

function decodeSegment(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

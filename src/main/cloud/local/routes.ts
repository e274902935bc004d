import type { IncomingMessage, ServerResponse } from 'node:http'
import type { LocalAccount } from '../accounts/localAccounts'

/** One path of the service. Each says who may ask; the server checks that before it reads anything else. */
export type Route = {
  method: 'GET' | 'POST' | 'PUT' | 'DELETE'
  /** A segment such as ":id" stands for any text but an empty one. */
  path: string
  access: Access
} & (
  | { /** What it gives back is sent as `data`. */ answer(call: Call): unknown }
  | {
      /** Writes the reply itself. */
      serve(call: Call): Promise<void> | void
      /** The form of a refusal, where it isn't the usual one. */
      errorBody?(refusal: Refusal): unknown
    }
)

/** "open": everybody on this machine; "key": the program; "account": who is signed in; "both": needs the two. */
export type Access = 'open' | 'key' | 'account' | 'both'

export interface Call {
  params: Record<string, string>
  query: URLSearchParams
  /** Who asks. Only where the route asks for an account. */
  account: LocalAccount
  readBody(): Promise<Record<string, unknown>>
  /** Ends when nobody waits for the reply any more. */
  signal: AbortSignal
  request: IncomingMessage
  response: ServerResponse
}

/** A request that is answered with a no, and why. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    readonly data?: { retryAfterSec: number },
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

/** Keeps a reply open and answers a function that sends one event over it. */
export function openEventStream(response: ServerResponse): (name: string, data: unknown) => void {
  response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' })
  response.flushHeaders()
  return (name, data) => response.write(`event: ${name}\ndata: ${JSON.stringify(data)}\n\n`)
}

/** The values behind the ":name" segments, or undefined when the path is another one. */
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

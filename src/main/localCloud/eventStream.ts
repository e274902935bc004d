import type { ServerResponse } from 'node:http'

/** Keeps a reply open and answers a function that sends one event over it. */
export function openEventStream(response: ServerResponse): (name: string, data: unknown) => void {
  response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' })
  response.flushHeaders()
  return (name, data) => response.write(`event: ${name}\ndata: ${JSON.stringify(data)}\n\n`)
}

import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

interface Asked {
  path: string
  headers: IncomingMessage['headers']
  body: Record<string, unknown>
}

/** Starts a model service for tests. Each request gets the next of `turns`; the last one is repeated. */
export async function startTestServer(...turns: ((response: ServerResponse, asked: Asked) => void)[]) {
  const asked: Asked[] = []
  const server = createServer((request, response) => {
    let text = ''
    request.setEncoding('utf8').on('data', (piece: string) => (text += piece))
    request.on('end', () => {
      const body = JSON.parse(text || '{}') as Asked['body']
      asked.push({ path: request.url ?? '', headers: request.headers, body })
      const turn = turns[Math.min(asked.length, turns.length) - 1]
      turn?.(response, asked[asked.length - 1] as Asked)
    })
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return { url: addressOf(server), asked, stop: () => stop(server) }
}

function addressOf(server: Server): string {
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`
}

function stop(server: Server): Promise<void> {
  server.closeAllConnections()
  return new Promise((resolve) => server.close(() => resolve()))
}

/** Returns a turn that sends these records as server-sent events. By default, it ends the answer after them. */
export function events(records: unknown[], end: 'done' | 'open' | 'break' = 'done') {
  return (response: ServerResponse) => {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' })
    for (const record of records) response.write(`data: ${JSON.stringify(record)}\n\n`)
    if (end === 'done') response.end('data: [DONE]\n\n')
    if (end === 'break') setTimeout(() => response.destroy(), 20)
  }
}

export function refusal(status: number, body: string, headers: Record<string, string> = {}) {
  return (response: ServerResponse) => {
    response.writeHead(status, headers)
    response.end(body)
  }
}

export const textChunk = (content: string) => ({ choices: [{ delta: { content } }] })
export const lastChunk = { choices: [{ delta: {}, finish_reason: 'stop' }] }

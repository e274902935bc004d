import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { parseRecord } from '../../../shared/record'
import type { LocalAccounts } from '../accounts/localAccounts'
import { isSameSecret } from '../../base/program/isSameSecret'
import { writeStartupLog } from '../../base/program/startupLog'
import { matchPath, Refusal, sendJson, type Access, type Call, type Route } from './routes'
import type { Tokens } from './accounts/tokens'

/** A picture goes through as text in the request, so one can be large. */
const largestBody = 256 * 1024 * 1024

export interface Gate {
  accounts: LocalAccounts
  tokens: Tokens
  clientKey: string
  /** The origins of the program's own page. */
  pageOrigins: readonly string[]
}

/** Answers the routes to the program and its page, and nothing to any other page on this machine. */
export function createCloudServer(routes: readonly Route[], gate: Gate): Server {
  return createServer((request, response) => {
    if (!mayAsk(request, gate)) return void response.writeHead(403).end()
    allowPage(request, response, gate)
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    void answer(request, response, routes, gate)
  })
}

/** Keeps out foreign pages, also those whose own host name was pointed at this machine. */
export function mayAsk(request: IncomingMessage, gate: Gate): boolean {
  const { host = '', origin } = request.headers
  const port = request.socket.localPort
  if (host !== `127.0.0.1:${port}` && host !== `localhost:${port}`) return false
  return origin === undefined || origin === `http://${host}` || gate.pageOrigins.includes(origin)
}

function allowPage(request: IncomingMessage, response: ServerResponse, gate: Gate): void {
  const { origin } = request.headers
  response.setHeader('Vary', 'Origin')
  response.setHeader('Cache-Control', 'no-store')
  response.setHeader('X-Content-Type-Options', 'nosniff')
  if (!origin || !gate.pageOrigins.includes(origin)) return
  response.setHeader('Access-Control-Allow-Origin', origin)
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, DELETE')
  response.setHeader('Access-Control-Allow-Headers', 'Authorization, Content-Type, X-API-Key')
  response.setHeader('Access-Control-Max-Age', '600')
}

async function answer(
  request: IncomingMessage,
  response: ServerResponse,
  routes: readonly Route[],
  gate: Gate,
): Promise<void> {
  const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://localhost')
  const found = findRoute(routes, request.method, pathname)
  if (!found) return refuse(response, new Refusal(404, '没有这个地址'))
  const { route, params } = found
  try {
    const call = await admit({ request, response, params, query }, route.access, gate)
    if ('serve' in route) return await route.serve(call)
    sendJson(response, 200, { success: true, data: await route.answer(call) })
  } catch (error) {
    refuse(response, error, 'serve' in route ? route.errorBody : undefined)
  }
}

function findRoute(routes: readonly Route[], method: string | undefined, path: string) {
  for (const route of routes) {
    const params = route.method === method && matchPath(route.path, path)
    if (params) return { route, params }
  }
  return undefined
}

function refuse(response: ServerResponse, error: unknown, errorBody = usualErrorBody): void {
  if (response.headersSent) return void response.destroy()
  if (error instanceof Refusal) {
    if (error.data?.retryAfterSec) response.setHeader('Retry-After', error.data.retryAfterSec)
    return sendJson(response, error.status, errorBody(error))
  }
  // Not to the console: that would become a report to this very service.
  writeStartupLog('LOCAL_CLOUD', error)
  sendJson(response, 500, errorBody(new Refusal(500, '本机服务出错，详情见启动日志')))
}

function usualErrorBody({ message, data }: Refusal): unknown {
  return { success: false, error: message, data }
}

async function admit(
  call: Pick<Call, 'request' | 'response' | 'params' | 'query'>,
  access: Access,
  gate: Gate,
): Promise<Call> {
  const { request, response } = call
  const needsKey = access === 'key' || access === 'both'
  if (needsKey && !isSameSecret(String(request.headers['x-api-key'] ?? ''), gate.clientKey))
    throw new Refusal(403, '客户端密钥无效')
  const needsAccount = access === 'account' || access === 'both'
  const account = needsAccount ? await accountOf(bearerToken(request), gate) : undefined
  if (needsAccount && !account) throw notSignedIn()
  const left = new AbortController()
  response.on('close', () => left.abort())
  return {
    ...call,
    get account() {
      if (!account) throw notSignedIn()
      return account
    },
    signal: left.signal,
    readBody: () => readBody(request),
  }
}

function notSignedIn(): Refusal {
  return new Refusal(401, '登录状态已失效，请重新登录')
}

export async function accountOf(token: string, { accounts, tokens }: Gate) {
  const id = tokens.accountId(token)
  return id === undefined ? undefined : accounts.byId(id)
}

function bearerToken(request: IncomingMessage): string {
  return /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? ''
}

/** An empty body counts as an empty record, whatever its content type. */
async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length
    if (size > largestBody) throw new Refusal(413, '请求内容过大')
    pieces.push(piece)
  }
  const text = Buffer.concat(pieces).toString('utf8')
  if (!text.trim()) return {}
  const body = parseRecord(text)
  if (!body) throw new Refusal(400, '请求内容不是 JSON 对象')
  return body
}

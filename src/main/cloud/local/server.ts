/*
 * Answers the HTTP requests of the local service. A request passes the caller check, gets its CORS
 * headers, is matched to a route and is authorized, and only then reaches the route's code. Errors
 * thrown during authorization or by a route end up in `sendError`, which turns them into a JSON
 * response. The `AccessControl` object holds what these checks share: the accounts, the tokens,
 * the client key and the page origins.
 */
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { parseRecord } from '../../../shared/record'
import type { LocalAccounts } from '../accounts/localAccounts'
import { isSameSecret } from '../../base/program/isSameSecret'
import { writeStartupLog } from '../../base/program/startupLog'
import { matchPath, HttpError, sendJson, type Access, type Call, type Route } from './routes'
import type { Tokens } from './accounts/tokens'

/** Large, because images are sent as text in the body. */
const maxBodyBytes = 256 * 1024 * 1024

export interface AccessControl {
  accounts: LocalAccounts
  tokens: Tokens
  clientKey: string
  /** The origins of the program's own page. */
  pageOrigins: readonly string[]
}

/** Creates the HTTP server. It only accepts requests from the program and its page. */
export function createCloudServer(routes: readonly Route[], gate: AccessControl): Server {
  return createServer((request, response) => {
    if (!isAllowedCaller(request, gate)) return void response.writeHead(403).end()
    // Set before anything can fail, so the page can read error responses as well. The preflight is
    // answered before authorization, because browsers send it without the key or token.
    setCorsHeaders(request, response, gate)
    if (request.method === 'OPTIONS') return void response.writeHead(204).end()
    void handleRequest(request, response, routes, gate)
  })
}

/**
 * Whether a request may come from the program or its page. Rejects other websites, including those that use DNS
 * rebinding to reach this machine.
 */
export function isAllowedCaller(request: IncomingMessage, gate: AccessControl): boolean {
  const { host = '', origin } = request.headers
  const port = request.socket.localPort
  // A rebound host name reaches this machine but still stands in the `Host` header. On port 5000,
  // "localhost:5000" passes and "evil.example:5000" doesn't.
  if (host !== `127.0.0.1:${port}` && host !== `localhost:${port}`) return false
  // Programs other than browsers usually send no origin. The second case is a page that this
  // service delivered itself.
  return origin === undefined || origin === `http://${host}` || gate.pageOrigins.includes(origin)
}

function setCorsHeaders(request: IncomingMessage, response: ServerResponse, gate: AccessControl): void {
  const { origin } = request.headers
  // The response depends on the origin, so a cache must not reuse it for another one.
  response.setHeader('Vary', 'Origin')
  response.setHeader('Cache-Control', 'no-store')
  response.setHeader('X-Content-Type-Options', 'nosniff')
  if (!origin || !gate.pageOrigins.includes(origin)) return
  response.setHeader('Access-Control-Allow-Origin', origin)
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, PUT, DELETE')
  response.setHeader('Access-Control-Allow-Headers', 'Authorization, Content-Type, X-API-Key')
  response.setHeader('Access-Control-Max-Age', '600')
}

async function handleRequest(
  request: IncomingMessage,
  response: ServerResponse,
  routes: readonly Route[],
  gate: AccessControl,
): Promise<void> {
  const { pathname, searchParams: query } = new URL(request.url ?? '/', 'http://localhost')
  const found = findRoute(routes, request.method, pathname)
  if (!found) return sendError(response, new HttpError(404, '没有这个地址'))
  const { route, params } = found
  try {
    const call = await authorize({ request, response, params, query }, route.access, gate)
    // The `await` matters: without it, a rejected promise would leave this function without
    // passing through the `catch` below.
    if ('serve' in route) return await route.serve(call)
    sendJson(response, 200, { success: true, data: await route.handle(call) })
  } catch (error) {
    sendError(response, error, 'serve' in route ? route.errorBody : undefined)
  }
}

function findRoute(routes: readonly Route[], method: string | undefined, path: string) {
  // The first match wins, so the order of the routes counts if two patterns fit one path. A known
  // path with another method gives 404.
  for (const route of routes) {
    // A path without parameters gives an empty object, which still counts as a match.
    const params = route.method === method && matchPath(route.path, path)
    if (params) return { route, params }
  }
  return undefined
}

function sendError(response: ServerResponse, error: unknown, errorBody = defaultErrorBody): void {
  // After the headers are out, as in an event stream, the status can't change any more. Cutting
  // the connection is the way left to tell the client about the failure.
  if (response.headersSent) return void response.destroy()
  if (error instanceof HttpError) {
    if (error.data?.retryAfterSec) response.setHeader('Retry-After', error.data.retryAfterSec)
    return sendJson(response, error.status, errorBody(error))
  }
  // Not logged to the console, because that would send another report to this service.
  writeStartupLog('LOCAL_CLOUD', error)
  sendJson(response, 500, errorBody(new HttpError(500, '本机服务出错，详情见启动日志')))
}

function defaultErrorBody({ message, data }: HttpError): unknown {
  return { success: false, error: message, data }
}

async function authorize(
  call: Pick<Call, 'request' | 'response' | 'params' | 'query'>,
  access: Access,
  gate: AccessControl,
): Promise<Call> {
  const { request, response } = call
  const needsKey = access === 'key' || access === 'both'
  // Checked before the account, so a wrong key gives 403 even with a valid token.
  if (needsKey && !isSameSecret(String(request.headers['x-api-key'] ?? ''), gate.clientKey))
    throw new HttpError(403, '客户端密钥无效')
  const needsAccount = access === 'account' || access === 'both'
  const account = needsAccount ? await accountOf(bearerToken(request), gate) : undefined
  if (needsAccount && !account) throw notSignedIn()
  const left = new AbortController()
  // Also fires after a response that ended normally, so an aborted signal means that the response
  // is over, not that something failed.
  response.on('close', () => left.abort())
  return {
    ...call,
    // A getter, so that a route without an account fails only if it reads this property.
    // Destructuring or spreading the call reads it, too.
    get account() {
      if (!account) throw notSignedIn()
      return account
    },
    signal: left.signal,
    // The body is read when the route asks for it, so a refused request doesn't fill memory.
    readBody: () => readBody(request),
  }
}

function notSignedIn(): HttpError {
  return new HttpError(401, '登录状态已失效，请重新登录')
}

/**
 * Looks up the account behind a token. `authorize` turns undefined into a 401.
 */
export async function accountOf(token: string, { accounts, tokens }: AccessControl) {
  const id = tokens.accountId(token)
  return id === undefined ? undefined : accounts.byId(id)
}

function bearerToken(request: IncomingMessage): string {
  return /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? ''
}

/** Reads the JSON body. An empty one is returned as an empty object, whatever its content type. */
async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length
    // Counted while reading, so an oversized body is refused at the first piece over the limit,
    // whatever length the client announced.
    if (size > maxBodyBytes) throw new HttpError(413, '请求内容过大')
    pieces.push(piece)
  }
  // Joined before decoding, because a character of several bytes can be split between two pieces.
  const text = Buffer.concat(pieces).toString('utf8')
  if (!text.trim()) return {}
  const body = parseRecord(text)
  if (!body) throw new HttpError(400, '请求内容不是 JSON 对象')
  return body
}

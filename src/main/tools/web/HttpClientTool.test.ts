/*
 * Tests the HTTP tool against a real server on this machine, along with the address checks it
 * depends on. An undici agent takes the shared tool's connections to that server, so names such as
 * shop.example need no DNS, while the checks on the URL text still run. The server chooses its
 * behaviour from the path and records what it received in `asked`, which tests clear before they
 * compare it. The proxy test creates tools without the agent and lets the same server play the
 * proxy.
 */
import { once } from 'node:events'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Agent } from 'undici'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { applyProxy } from '../../desktop/system/proxy'
import { HttpClientTool } from './HttpClientTool'
import { isPrivateNetwork, lookupPublic, PrivateAddressError } from './publicNetwork'

let asked: { method?: string; headers: IncomingHttpHeaders; body: string }[] = []
const server = createServer(async (request, response) => {
  let body = ''
  // The body is read to its end before any answer, so a request is in `asked` by the time the tool
  // gets its response.
  for await (const part of request) body += part
  asked.push({ method: request.method, headers: request.headers, body })
  const path = request.url ?? ''
  if (path.startsWith('/to/')) return response.writeHead(302, { location: path.slice(4) }).end()
  // No answer is ever sent, so a request ends only through its own signal.
  if (path === '/silent') return
  if (path === '/endless') {
    // The next part is written only after the previous one is flushed, and the loop ends once the
    // client has closed the connection.
    const write = () =>
      void (response.destroyed || response.write('x'.repeat(9000), () => setImmediate(write)))
    return write()
  }
  // Neither the header nor the first part names the encoding: the meta tag is split between two
  // writes. With `latin1`, each \x escape becomes exactly one byte.
  if (path === '/gbk') {
    response.setHeader('content-type', 'text/html')
    response.write('<html><head><meta charset=')
    return response.end(Buffer.from('"gbk"><p>\xbc\xdb\xb8\xf1</p>', 'latin1'))
  }
  response.writeHead(path === '/missing' ? 404 : 200, { 'x-shop': 'yes' }).end(`got ${path}`)
})

/** Connects to the test server, whatever the host name. */
const network = new Agent({
  // The port is read when a connection is made, because the server has none before `beforeAll` has
  // run.
  connect: (_options, callback) => {
    const socket = connect((server.address() as AddressInfo).port, '127.0.0.1', () => callback(null, socket))
  },
})
const tool = new HttpClientTool(async () => network)

beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
afterAll(async () => {
  await network.destroy()
  // `close` alone only stops new connections and waits for open ones, such as those without an
  // answer.
  server.closeAllConnections()
  server.close()
})

it('returns the status, headers and text', async () => {
  expect(await tool.execute({ url: 'http://shop.example/a?b=1' })).toMatchObject({
    success: true,
    status: 200,
    headers: { 'x-shop': 'yes' },
    body: 'got /a?b=1',
    redirected: false,
  })
  // An error status is still a complete response: `success` is false, but the status is there.
  expect(await tool.execute({ url: 'http://shop.example/missing' })).toMatchObject({
    success: false,
    status: 404,
  })
})

it('reads a page in the encoding that only the page itself names', async () => {
  const { body } = (await tool.execute({ url: 'http://shop.example/gbk' })) as { body: string }
  expect(body).toContain('<p>价格</p>')
})

// The first two cases show that a given content type is kept and a missing one becomes JSON. In
// the last one, GET drops the body and therefore gets no content type either.
it.each([
  { method: 'POST', headers: { 'Content-Type': 'text/plain' }, type: 'text/plain', body: 'x' },
  { method: 'POST', headers: { 'user-agent': 'me' }, type: 'application/json', body: 'x' },
  { method: 'GET', type: undefined, body: '' },
])('sends $method as $type', async ({ method, headers, type, body }) => {
  asked = []
  await tool.execute({ url: 'http://shop.example/', method, headers, body: 'x' })
  // Arrays have to match in length too, so this also proves that exactly one request was sent.
  expect(asked).toMatchObject([{ method, body }])
  expect(asked[0]?.headers['content-type']).toBe(type)
  expect(asked[0]?.headers['user-agent']).toBe(
    headers?.['user-agent'] ?? 'Mozilla/5.0 (compatible; Quorvel-Desktop/1.0)',
  )
})

it("doesn't send credentials to another origin, or follow redirects into a private network", async () => {
  asked = []
  const headers = { Authorization: 'Bearer x', Cookie: 'a=b', 'X-Kind': 'k' }
  const call = { headers, method: 'POST', body: 'x' }
  const moved = await tool.execute({ ...call, url: 'http://shop.example/to//there' })
  expect(moved).toMatchObject({ success: true, redirected: true })
  await tool.execute({ ...call, url: 'http://shop.example/to/http://other.example/' })
  // Each call causes two requests. The 302 turns POST into GET both times, but only the change of
  // origin removes the credentials; X-Kind stays in both cases.
  expect(
    asked.map(({ method, headers }) => [method, headers.authorization, headers.cookie, headers['x-kind']]),
  ).toEqual([
    ['POST', 'Bearer x', 'a=b', 'k'],
    ['GET', 'Bearer x', 'a=b', 'k'],
    ['POST', 'Bearer x', 'a=b', 'k'],
    ['GET', undefined, undefined, 'k'],
  ])
  // The first request reaches the test server. The target is refused before a connection is made,
  // so nothing has to listen on port 1.
  const url = 'http://shop.example/to/http://127.0.0.1:1/'
  expect(await tool.execute({ url })).toEqual({
    success: false,
    error: expect.stringContaining('安全策略拦截：不允许访问内网/本地地址'),
    url,
  })
  // Without following, the target is never checked, and the 302 itself is the result.
  expect(await tool.execute({ url, followRedirects: false })).toMatchObject({
    status: 302,
    redirected: false,
  })
})

it('stops at the time limit, at the maximum length and when the task is stopped', async () => {
  const url = 'http://shop.example/silent'
  expect(await tool.execute({ url, timeout: 50 })).toEqual({ success: false, error: '请求超时', url })
  const endless = await tool.execute({ url: 'http://shop.example/endless' })
  // Six writes of 9000 characters make 54,000, which is over the limit of 50,000, so the text is
  // cut to exactly that length.
  expect(endless).toMatchObject({ truncated: true, body: 'x'.repeat(50_000) })
  // The tool's own limit is 15 seconds here, so the failure after 50 ms comes from the caller's
  // signal.
  expect(await tool.execute({ url }, { signal: AbortSignal.timeout(50) })).toMatchObject({ success: false })
})

it.each([
  ['http://localhost:3000', true],
  ['http://LOCALHOST./', true],
  ['http://[::1]/', true],
  ['http://[::ffff:127.0.0.1]/', true],
  ['http://[::]/', true],
  ['http://[64:ff9b::10.0.0.1]/', true],
  ['http://[64:ff9b::11.0.0.1]/', false],
  ['http://[fd00::1]/', true],
  ['http://2130706433/', true],
  ['http://0x7f.1/', true],
  ['http://10.1.2.3/', true],
  ['http://172.20.1.1/', true],
  ['http://100.64.0.1/', true],
  ['http://169.254.169.254/', true],
  ['http://printer.local/', true],
  ['http://172.32.0.1/', false],
  ['http://11.0.0.1/', false],
  ['http://[2606:4700::1111]/', false],
  ['https://example.com/', false],
])('%s is a private address: %s', (url, isPrivate) => {
  expect(isPrivateNetwork(url)).toBe(isPrivate)
})

// Localhost gives an empty list because the call would be refused. The last path has 200,000
// characters of mixed letters and digits.
it.each([
  ['https://shop.example/items', []],
  ['https:shop.example/?data', [{ to: 'shop.example' }]],
  ['http://localhost/?data', []],
  [`https://shop.example/${'a1'.repeat(100_000)}`, [{ to: 'shop.example' }]],
])('reports which data a request to %s sends', (url, sends) => {
  expect(tool.reachOf({ url }).sends).toEqual(sends)
})

it('refuses a host name that resolves to this machine', async () => {
  // `resolve` serves as the callback, so the promise yields the error, its first argument, instead
  // of rejecting.
  const error = await new Promise((resolve) => lookupPublic('localhost', {}, resolve))
  expect(error).toBeInstanceOf(PrivateAddressError)
})

it('uses the user’s proxy, which may know host names that this machine can’t resolve', async () => {
  const { port } = server.address() as AddressInfo
  applyProxy({ scheme: 'http', host: '127.0.0.1', port })
  // Names under .invalid never resolve. The failed lookup is ignored when a proxy is set, and the
  // proxy receives the whole URL as the request target, which the server echoes.
  const url = 'http://shop.invalid/a'
  expect(await new HttpClientTool().execute({ url })).toMatchObject({ success: true, body: `got ${url}` })
  expect(await new HttpClientTool().execute({ url: 'http://localhost/' })).toMatchObject({ success: false })
  // The proxy setting outlives this test, so it has to be removed again.
  applyProxy(undefined)
})

// The value of DB_PASSWORD is found even when it is spelled differently or is part of the host
// name. The value that ADMIN_PASSWORD shares with NAME isn't reported.
it.each([
  ['http://a.test/hunter2-Horse', true],
  ['http://hunter2horse.a.test/', true],
  ['http://a.test/aHVudGVyMi1Ib3JzZQ', true],
  ['http://a.test/68756e746572322d486f727365/x', true],
  ['http://a.test/docs/postgres/password', false],
  ['http://a.test/zh-CN/docs/Web/API/Fetch_API/Using_Fetch', false],
])('finds a password of the workspace in %s: %s', (url, isFound) => {
  const workspacePath = mkdtempSync(join(tmpdir(), 'secrets-'))
  writeFileSync(
    join(workspacePath, '.env'),
    'NAME=postgres\nDB_PASSWORD="hunter2-Horse"\nADMIN_PASSWORD=postgres',
  )
  const { sends } = tool.reachOf({ url }, { workspacePath })
  // `reachOf` has finished reading when it returns, and removing the folder before the assertion
  // leaves nothing behind if that fails.
  rmSync(workspacePath, { recursive: true })
  expect(sends.map(({ what }) => what)).toEqual(isFound ? [[join(workspacePath, '.env')]] : [])
})

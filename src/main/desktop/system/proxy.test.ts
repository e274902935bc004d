import { createServer as createHttpServer, type Server } from 'node:http'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest'
import { requestProblem } from '../../base/text/networkProblem'
import { applyProxy, parseProxyRules } from './proxy'

const service = createHttpServer((request, response) => response.end(`for ${request.headers.host}`))
const httpProxy = createHttpServer((request, response) => {
  asked.push(String(request.url))
  response.end(`for ${request.headers.host}`)
}).on('connect', (request, socket: Socket) => {
  asked.push(String(request.url))
  socket.write('HTTP/1.1 200 OK\r\n\r\n')
  join(socket)
})
const socksProxy = createServer((socket) => {
  socket.once('data', () => {
    socket.write(Buffer.from([5, 0]))
    socket.once('data', (request) => {
      const end = 5 + (request[4] ?? 0)
      asked.push(`${request.subarray(5, end)}:${request.readUInt16BE(end)}`)
      socket.write(Buffer.from([5, 0, 0, 1, 0, 0, 0, 0, 0, 0]))
      join(socket)
    })
  })
})
const servers = [service, httpProxy, socksProxy]
const portOf = (server: Server | typeof socksProxy) => (server.address() as AddressInfo).port
const join = (socket: Socket) => socket.pipe(connect(portOf(service), '127.0.0.1')).pipe(socket)
let asked: string[] = []

beforeAll(async () => {
  for (const server of servers) await new Promise<void>((ready) => server.listen(0, '127.0.0.1', ready))
})
afterEach(() => applyProxy(undefined))
afterAll(() => servers.forEach((server) => server.close()))

test.each([
  ['http', httpProxy, 'http://model.example/'],
  ['socks5', socksProxy, 'model.example:80'],
])('sends requests through a %s proxy, except those to this machine', async (scheme, proxy, way) => {
  asked = []
  applyProxy(parseProxyRules(`${scheme}://127.0.0.1:${portOf(proxy)}`))
  expect(await (await fetch('http://model.example/')).text()).toBe('for model.example')
  expect(asked).toEqual([way])
  const own = `127.0.0.1:${portOf(service)}`
  expect(await (await fetch(`http://${own}/`)).text()).toBe(`for ${own}`)
  expect(asked).toHaveLength(1)
})

test('tunnels secure requests', async () => {
  asked = []
  applyProxy(parseProxyRules(`127.0.0.1:${portOf(httpProxy)}`))
  await expect(fetch('https://model.example/')).rejects.toThrow() // the service speaks no TLS
  expect(asked).toEqual(['model.example:443'])
})

test.each(['http://127.0.0', 'ftp://host:21', '127.0.0.1:99999', 'a b:80'])('refuses %s', (rules) => {
  expect(parseProxyRules(rules)).toBeUndefined()
})

test.each(['http', 'socks5'])('names a %s proxy that isn’t running as the cause', async (scheme) => {
  const closed = createServer()
  await new Promise<void>((ready) => closed.listen(0, '127.0.0.1', ready))
  const place = `127.0.0.1:${portOf(closed)}`
  closed.close()
  applyProxy(parseProxyRules(`${scheme}://${place}`))
  for (const url of ['http://model.example/', 'https://model.example/'])
    expect(requestProblem(await fetch(url).catch((error: unknown) => error))).toContain(
      `代理 ${place} 没有运行`,
    )
})

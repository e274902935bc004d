/*
 * Tests which icon URLs are fetched, what is returned for them and how many requests reach the
 * server. The path selects a redirect, an oversized answer or a typed answer, and the agent brings
 * all permitted requests to the local server.
 */
import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders } from 'node:http'
import { connect, type AddressInfo } from 'node:net'
import { Agent } from 'undici'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { readSiteIcon } from './readSiteIcon'

// The icon reader looks up each host name before it connects, and the example names needn't exist.
vi.mock('node:dns/promises', () => ({ lookup: async () => ({}) }))

let asked: IncomingHttpHeaders[] = []
const server = createServer((request, response) => {
  asked.push(request.headers)
  const [, way, rest = ''] = /^\/(to|huge|typed)\/(.*)/.exec(request.url ?? '') ?? []
  if (way === 'to') return response.writeHead(302, { location: rest, 'set-cookie': 'a=b' }).end()
  // More than the 200,000 bytes that the reader accepts.
  if (way === 'huge') return response.end('x'.repeat(300_000))
  if (way === 'typed') response.setHeader('content-type', 'image/png; charset=x')
  response.end('icon')
})

/** Connects to the test server, whatever the host name. */
const network = new Agent({
  // The plain socket replaces TLS as well, so https URLs work with this http server.
  connect: (_options, callback) => {
    const socket = connect((server.address() as AddressInfo).port, '127.0.0.1', () => callback(null, socket))
  },
})

beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'))
afterAll(async () => {
  await network.destroy()
  server.close()
})

const ICON = btoa('icon')

// The number counts requests: 2 for a redirect that is followed, 1 if its target is refused, and 0
// if the URL itself is.
it.each<[string, string, number]>([
  ['https://shop.example/favicon.ico', `data:image/x-icon;base64,${ICON}`, 1],
  ['https://shop.example/typed/a', `data:image/png;base64,${ICON}`, 1],
  ['https://shop.example/to/https://other.example/a', `data:image/x-icon;base64,${ICON}`, 2],
  ['https://shop.example/to/http://other.example/a', '', 1],
  ['https://shop.example/to/https://nas.lan/a', '', 1],
  ['https://shop.example/huge/a', '', 1],
  ['http://shop.example', '', 0],
  ['https://localhost', '', 0],
  ['https://printer', '', 0],
  ['https://nas.local', '', 0],
  ['https://192.168.0.1', '', 0],
  ['https://[::1]', '', 0],
  ['https://2130706433', '', 0],
  ['file:///a', '', 0],
  ['', '', 0],
])('the icon at "%s" is "%s"', async (url, icon, calls) => {
  asked = []
  expect(await readSiteIcon(url, async () => network)).toBe(icon)
  expect(asked).toHaveLength(calls)
  // The redirect sets a cookie, which must not come back with the second request.
  expect(asked.filter(({ cookie, referer }) => cookie || referer)).toEqual([])
})

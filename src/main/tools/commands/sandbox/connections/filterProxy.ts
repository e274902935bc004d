import { once } from 'node:events'
import {
  createServer as createHttpServer,
  type IncomingMessage,
  request,
  type ServerResponse,
} from 'node:http'
import { type AddressInfo, connect, createServer, type Socket } from 'node:net'
import type { Duplex } from 'node:stream'
import { proxyAddress } from '../../../../desktop/system/proxy'
import { readBytes } from '../../../../desktop/system/socksConnector'
import type { Decide } from './holdConnections'
import { nameAt } from './nameServer'

interface Place {
  host: string
  port: number
}

/** The usual ports of proxies on this machine, which lead to all other machines. */
const usualPorts = [1080, 1087, 7890, 7891, 7897, 8118, 10808, 10809]

const variables = ['http_proxy', 'https_proxy', 'all_proxy'].flatMap((name) => [name, name.toUpperCase()])

/** Returns the proxies in the user's settings. */
export function configuredProxies(): Place[] {
  const addresses = [proxyAddress(), ...variables.map((name) => process.env[name])]
  return addresses.flatMap((address) => {
    const [, host = '', port] = /^(?:\w+:\/\/)?(?:[^@/]*@)?([^:/]+):(\d+)\/?$/.exec(address ?? '') ?? []
    return port ? { host, port: Number(port) } : []
  })
}

/** Returns the ports of this machine to which commands connect only through `startProxy`. */
export const proxyPorts = (): number[] => [
  ...new Set([...usualPorts, ...configuredProxies().map(({ port }) => port)]),
]

/**
 * Starts a proxy that passes a command's allowed requests on to the actual one, and returns its port. It understands
 * HTTP and SOCKS 5.
 */
export async function startProxy(target: Place, decide: Decide): Promise<number> {
  const http = httpFilter(target, decide)
  const server = createServer((socket) => {
    server.close() // each connection of a command has its own proxy, which ends with it
    socket.on('error', () => {}) // the command was stopped
    socket.once('readable', () => {
      const first = socket.read(1) as Buffer | null
      if (!first) return void socket.destroy()
      socket.unshift(first)
      if (first[0] === 5) filterSocks(socket, target, decide).catch(() => socket.destroy())
      else http.emit('connection', socket)
    })
  })
  await once(server.listen(0, '127.0.0.1').unref(), 'listening')
  return (server.address() as AddressInfo).port
}

function httpFilter(target: Place, decide: Decide) {
  const forward = async (incoming: IncomingMessage, response: ServerResponse) => {
    const { url = '', method, headers } = incoming
    // A request without a host is for a server that only happens to use this port.
    const isAllowed = !URL.canParse(url) || (await decide(new URL(url).hostname))
    if (!isAllowed) return void response.writeHead(403).end()
    const outgoing = request({ ...target, path: url, method, headers }, (answer) => {
      response.writeHead(answer.statusCode ?? 502, answer.headers)
      answer.pipe(response)
    })
    outgoing.on('error', () => response.destroy())
    incoming.pipe(outgoing)
  }
  const tunnel = async (host: string, socket: Duplex, head: Buffer) => {
    if (!(await decide(host.replace(/:\d+$/, '')))) return void socket.end(refusal)
    const proxy = connect(target, () => {
      proxy.write(`CONNECT ${host} HTTP/1.1\r\nHost: ${host}\r\n\r\n`)
      proxy.write(head)
    })
    join(proxy, socket)
  }
  const server = createHttpServer((incoming, response) => void forward(incoming, response))
  return server.on('connect', ({ url = '' }, socket, head) => void tunnel(url, socket, head))
}

const refusal = 'HTTP/1.1 403 Forbidden\r\n\r\n'

/** Passes on the client's greeting and login, and its request only if the host is allowed. */
async function filterSocks(client: Socket, target: Place, decide: Decide): Promise<void> {
  const proxy = connect(target)
  proxy.on('error', () => client.destroy())
  client.on('close', () => proxy.destroy())
  const pass = async (from: Socket, to: Socket, length: number) => {
    const bytes = await readBytes(from, length)
    to.write(bytes)
    return bytes
  }
  const [, methods = 0] = await pass(client, proxy, 2)
  await pass(client, proxy, methods)
  const [, method] = await pass(proxy, client, 2)
  if (method === 2) {
    const [, nameLength = 0] = await pass(client, proxy, 2)
    await pass(client, proxy, nameLength)
    const [passwordLength = 0] = await pass(client, proxy, 1)
    await pass(client, proxy, passwordLength)
    await pass(proxy, client, 2)
  }
  const [, command, , kind = 0] = await readBytes(client, 4)
  const length = kind === 3 ? (await readBytes(client, 1))[0]! : kind === 4 ? 16 : 4
  const address = await readBytes(client, length)
  const port = await readBytes(client, 2)
  const shown = kind === 4 ? (address.toString('hex').match(/.{4}/g) ?? []).join(':') : address.join('.')
  const host = kind === 3 ? address.toString('latin1') : (nameAt(shown) ?? shown)
  // Only ordinary connections can be checked.
  if (command !== 1 || !(await decide(host)))
    return void client.end(Buffer.from([5, 2, 0, 1, 0, 0, 0, 0, 0, 0]))
  const name = Buffer.from(host)
  // The program may have looked up the name itself, and only this program knows the addresses that it then gets.
  const place = kind === 4 ? Buffer.from([4, ...address]) : Buffer.from([3, name.length, ...name])
  proxy.write(Buffer.concat([Buffer.from([5, 1, 0]), place, port]))
  join(proxy, client)
}

function join(proxy: Socket, client: Duplex): void {
  proxy.on('error', () => client.destroy())
  client.on('error', () => proxy.destroy())
  client.pipe(proxy).pipe(client)
}

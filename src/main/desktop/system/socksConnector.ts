/*
 * Connects to a SOCKS 5 proxy, has it open a connection to the target, and hands undici the
 * resulting socket, wrapped in TLS if the target uses https. The exchange goes strictly in turns:
 * greeting, chosen method, connect request, reply. Each reply is read to its exact length, because
 * whatever follows it already belongs to the service.
 */
import { once } from 'node:events'
import { connect, type Socket } from 'node:net'
import { callbackify } from 'node:util'
import { buildConnector } from 'undici'
import { ProxyError } from '../../base/text/networkProblem'

interface Place {
  host: string
  port: number
}

/** Returns a connector for an HTTP client that uses a SOCKS 5 proxy. The proxy also resolves host names. */
export function socksConnector(proxy: Place): buildConnector.connector {
  const encrypt = buildConnector({})
  return (options, callback) => {
    const isSecure = options.protocol === 'https:'
    // Without a port in the address, https gives 443 and other protocols give 80.
    const target = { host: options.hostname, port: Number(options.port) || (isSecure ? 443 : 80) }
    callbackify(openTunnel)(proxy, target, (error, httpSocket) => {
      if (error) callback(error, null)
      else if (isSecure) encrypt({ ...options, httpSocket }, callback)
      else callback(null, httpSocket)
    })
  }
}

async function openTunnel(proxy: Place, target: Place): Promise<Socket> {
  const socket = connect(proxy)
  socket.on('error', () => {}) // reported to the user of the socket
  try {
    await once(socket, 'connect', { signal: AbortSignal.timeout(10_000) })
    socket.write(Buffer.from([5, 1, 0])) // version 5, with one authentication method: none
    if ((await readBytes(socket, 2))[1] !== 0)
      throw new ProxyError('代理要求登录，这里不支持，请在系统设置里换一个')
    const host = Buffer.from(target.host)
    // Type 3 announces a host name, preceded by its length. The port goes high byte first: 443
    // becomes 1 and 187.
    socket.write(Buffer.from([5, 1, 0, 3, host.length, ...host, target.port >> 8, target.port & 255]))
    const [, refusal, , addressType] = await readBytes(socket, 4)
    if (refusal !== 0) throw new ProxyError(`代理无法连接 ${target.host}（${refusal}）`)
    const addressLength =
      addressType === 1 ? 4 : addressType === 4 ? 16 : ((await readBytes(socket, 1))[0] ?? 0)
    // Skips the address and the two port bytes; left unread, they would look like the start of the
    // service's answer.
    await readBytes(socket, addressLength + 2)
    return socket
  } catch (error) {
    socket.destroy()
    throw error
  }
}

/** Reads exactly this many bytes. */
export async function readBytes(socket: Socket, length: number): Promise<Buffer> {
  if (length === 0) return Buffer.alloc(0)
  for (;;) {
    // Gives null until enough bytes are buffered, but may give fewer once the stream has ended.
    const bytes = socket.read(length) as Buffer | null
    if (bytes?.length === length) return bytes
    if (socket.readableEnded || socket.destroyed) throw new ProxyError('代理断开了连接')
    await once(socket, 'readable', { signal: AbortSignal.timeout(30_000) })
  }
}

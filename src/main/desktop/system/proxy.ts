import { Agent, Pool, ProxyAgent, setGlobalDispatcher, type Dispatcher } from 'undici'
import { isLoopbackAddress } from '../../../shared/addresses'
import { socksConnector } from './socksConnector'

export interface ProxyServer {
  scheme: string
  host: string
  port: number
}

const known = new Set(['http', 'https', 'socks5'])

/** Parses "host:port" or "scheme://host:port"; undefined if it is invalid. */
export function parseProxyRules(rules: string): ProxyServer | undefined {
  const match = /^(?:([a-z0-9]+):\/\/)?([a-z0-9.-]+|\[[0-9a-f:]+\]):(\d{1,5})\/?$/i.exec(rules.trim())
  if (!match) return undefined
  const scheme = (match[1] ?? 'http').toLowerCase()
  const port = Number(match[3])
  if (!known.has(scheme) || port < 1 || port > 65535) return undefined
  return { scheme, host: match[2] ?? '', port }
}

/** Disables the default time limits, because a model may think for longer. Callers set their own. */
const noLimits = { headersTimeout: 0, bodyTimeout: 0 }

let proxy: Dispatcher | undefined
let address: string | undefined

/** Returns the address of the user's proxy, for programs that access the network themselves. */
export function proxyAddress(): string | undefined {
  return address
}

/** Returns the dispatcher for the user's proxy; undefined if there is none. */
export function currentProxy(): Dispatcher | undefined {
  return proxy
}

/** Sends the requests of this process through the proxy, except those to this machine. */
export function applyProxy(server: ProxyServer | undefined): void {
  const direct = new Agent(noLimits)
  proxy = server && createProxyDispatcher(server)
  address = server && `${server.scheme.replace('socks5', 'socks5h')}://${server.host}:${server.port}`
  if (!proxy) return setGlobalDispatcher(direct)
  const proxied = proxy
  setGlobalDispatcher(
    direct.compose((dispatch) => (request, handler) => {
      const isOwn = isLoopbackAddress(String(request.origin))
      return isOwn ? dispatch(request, handler) : proxied.dispatch(request, handler)
    }),
  )
}

function createProxyDispatcher(server: ProxyServer): Dispatcher {
  const { scheme, host, port } = server
  return scheme === 'socks5'
    ? new Agent({ ...noLimits, connect: socksConnector({ host: host.replace(/^\[|]$/g, ''), port }) })
    : new ProxyAgent({
        ...noLimits,
        uri: `${scheme}://${host}:${port}`,
        proxyTunnel: false, // many proxies reject a tunnel for http
        factory: (origin, options) => new Pool(origin, { ...options, ...noLimits }),
      })
}

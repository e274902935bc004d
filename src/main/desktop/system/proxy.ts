import { Agent, type buildConnector, Pool, ProxyAgent, setGlobalDispatcher, type Dispatcher } from 'undici'
import { isLoopbackAddress } from '../../../shared/addresses'
import { ProxyError } from '../../base/text/networkProblem'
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
  if (scheme === 'socks5') {
    const connect = socksConnector({ host: host.replace(/^\[|]$/g, ''), port })
    return new Agent({ ...noLimits, connect: explained(connect, `${host}:${port}`) })
  }
  const toProxy = (options: Pool.Options): Pool.Options => ({
    ...options,
    ...noLimits,
    connect: explained(options.connect as buildConnector.connector, `${host}:${port}`),
  })
  return new ProxyAgent({
    ...noLimits,
    uri: `${scheme}://${host}:${port}`,
    proxyTunnel: false, // many proxies reject a tunnel for http
    clientFactory: (origin, options) => new Pool(origin, toProxy(options)),
    factory: (origin, options: Pool.Options) => new Pool(origin, toProxy(options)),
  })
}

/** Names the proxy in errors of its connections. */
function explained(connect: buildConnector.connector, proxy: string): buildConnector.connector {
  return (options, callback) =>
    connect(options, (...[error, socket]) => {
      if (error === null) return callback(null, socket)
      callback(proxyProblem(error, proxy) ?? error, null)
    })
}

/** Errors of connecting. Later ones, such as those of encryption, come from the service. */
const unreachable =
  /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|E(?:HOST|NET)UNREACH|ETIMEDOUT|UND_ERR_CONNECT_TIMEOUT|ABORT_ERR)$/

function proxyProblem(error: Error & { code?: string }, proxy: string): ProxyError | undefined {
  const status = /^Proxy response \((\d+)\)/.exec(error.message)?.[1]
  if (status === '407') return new ProxyError(`代理 ${proxy} 要求登录，这里不支持，请在系统设置里换一个`)
  if (status) return new ProxyError(`代理 ${proxy} 连不上这个服务（HTTP ${status}），请检查代理程序`)
  if (!unreachable.test(error.code ?? '')) return undefined
  return new ProxyError(`代理 ${proxy} 没有运行或连不上，请启动代理程序，或在系统设置里改掉它`)
}

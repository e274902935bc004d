import { Agent, EnvHttpProxyAgent, setGlobalDispatcher } from 'undici'

export interface ProxyServer {
  scheme: string
  host: string
  port: number
}

const pageOnly = new Set(['socks4', 'socks5'])
const known = new Set(['http', 'https', ...pageOnly])

/** "host:port" or "scheme://host:port". The page sends every typed character, so half an address must be refused. */
export function parseProxyRules(rules: string): ProxyServer | undefined {
  const match = /^(?:([a-z0-9]+):\/\/)?([a-z0-9.-]+|\[[0-9a-f:]+\]):(\d{1,5})\/?$/i.exec(rules.trim())
  if (!match) return undefined
  const scheme = (match[1] ?? 'http').toLowerCase()
  const port = Number(match[3])
  if (!known.has(scheme) || port < 1 || port > 65535) return undefined
  return { scheme, host: match[2] ?? '', port }
}

/** A model may think for longer than the client's usual limits: whoever asks sets its own. */
const noLimits = { headersTimeout: 0, bodyTimeout: 0 }

/** Sends this process's own requests through the proxy, the loopback excepted. */
export function applyProxy(server: ProxyServer | undefined): void {
  if (!server || pageOnly.has(server.scheme)) return setGlobalDispatcher(new Agent(noLimits))
  const address = `${server.scheme}://${server.host}:${server.port}`
  const noProxy = 'localhost,127.0.0.1,::1'
  setGlobalDispatcher(
    new EnvHttpProxyAgent({ ...noLimits, httpProxy: address, httpsProxy: address, noProxy }),
  )
}

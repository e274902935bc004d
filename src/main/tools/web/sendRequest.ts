import { promisify } from 'node:util'
import { Agent, fetch, type Dispatcher, type Response } from 'undici'
import { currentProxy } from '../../desktop/system/proxy'
import { isPrivateNetwork, lookupPublic, PrivateAddressError } from './publicNetwork'

interface WebRequest {
  url: string
  method: string
  headers: Headers
  body: string | undefined
  follow: boolean
  signal: AbortSignal
}

/** Returns the undici dispatcher for a URL. It has to refuse connections to private networks. */
export type Network = (url: string) => Promise<Dispatcher>

const maxRedirects = 20
let direct: Agent | undefined

/** Connects to public addresses only, using the user's proxy if there is one. */
export const publicNetwork: Network = async (url) => {
  const proxy = currentProxy()
  if (!proxy) return (direct ??= new Agent({ connect: { lookup: lookupPublic } }))
  await promisify(lookupPublic)(new URL(url).hostname, { all: true }).catch((error: unknown) => {
    if (error instanceof PrivateAddressError) throw error
    // With some proxies, only the proxy can resolve host names.
  })
  return proxy
}

/** Sends a request and follows redirects. Throws if one of the URLs is in a private network. */
export async function sendRequest(
  request: WebRequest,
  network: Network,
): Promise<{ response: Response; redirected: boolean }> {
  let { url, method, body } = request
  const headers = new Headers(request.headers)
  if (!headers.has('user-agent')) headers.set('user-agent', 'Mozilla/5.0 (compatible; Quorvel-Desktop/1.0)')
  for (let redirects = 0; redirects <= maxRedirects; redirects++) {
    if (!/^https?:/i.test(url)) throw new Error(`不支持的地址：${url}（须以 http:// 或 https:// 开头）`)
    if (isPrivateNetwork(url)) throw new PrivateAddressError(url)
    const response = await fetch(url, {
      method,
      headers: [...headers],
      body,
      redirect: 'manual',
      signal: request.signal,
      dispatcher: await network(url),
    })
    const target = request.follow && redirectTarget(response, url)
    if (!target) return { response, redirected: redirects > 0 }
    await response.body?.cancel()
    if (changesToGet(response.status, method)) {
      method = 'GET'
      body = undefined
      for (const name of ['content-type', 'content-length', 'content-encoding']) headers.delete(name)
    }
    if (new URL(target).origin !== new URL(url).origin)
      for (const name of ['authorization', 'cookie', 'host']) headers.delete(name)
    url = target
  }
  throw new Error('重定向次数过多')
}

function redirectTarget({ status, headers }: Response, from: string): string | undefined {
  const location = headers.get('location')
  return location && [301, 302, 303, 307, 308].includes(status) ? new URL(location, from).href : undefined
}

function changesToGet(status: number, method: string): boolean {
  return status === 303 ? method !== 'HEAD' : (status === 301 || status === 302) && method === 'POST'
}

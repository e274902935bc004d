import { lookup } from 'node:dns/promises'
import type { Response } from 'undici'
import { publicNetwork, sendRequest, type Network } from './sendRequest'

const TIMEOUT_MS = 10_000
const MAX_BYTES = 200_000

/**
 * Returns a site's icon as a data URI, or an empty text if there is none. The URL can come from an untrusted source
 * in an answer, so the request contains no information about the user and can't reach private networks.
 */
export async function readSiteIcon(url: string, network = publicNetwork): Promise<string> {
  const request = { method: 'GET', headers: new Headers(), body: undefined, follow: true }
  const signal = AbortSignal.timeout(TIMEOUT_MS)
  try {
    const { response } = await sendRequest({ ...request, url, signal }, onlyPublicSites(network))
    return await pictureIn(response)
  } catch {
    return ''
  }
}

const onlyPublicSites =
  (network: Network): Network =>
  async (url) => {
    const site = new URL(url)
    if (!isPublicSite(site)) throw new Error(`not a public site: ${url}`)
    await lookupInTurn(site.hostname)
    return network(url)
  }

/** Whether the URL has a public host name. With some proxies, other names could be resolved in the user's network. */
const isPublicSite = ({ protocol, hostname }: URL): boolean =>
  protocol === 'https:' &&
  /\.(?!(?:local|localhost|internal|lan|home|corp|arpa|test)\.?$)[a-z][a-z\d-]*\.?$/.test(hostname)

let lastLookup: Promise<unknown> = Promise.resolve()

/**
 * Looks up host names one at a time. The system has few threads for that, and slow lookups for icons would delay
 * requests to the model.
 */
async function lookupInTurn(host: string): Promise<void> {
  const found = lastLookup.then(() => lookup(host))
  lastLookup = found.catch(() => {})
  await found
}

async function pictureIn({ ok, headers, body }: Response): Promise<string> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of (ok && body) || []) {
    size += part.length
    if (size > MAX_BYTES) return ''
    parts.push(part)
  }
  // Some servers don't send the type. The browser then detects it from the data.
  const type = /^image\/[\w.+-]+/.exec(headers.get('content-type') ?? '')?.[0] ?? 'image/x-icon'
  return size > 0 ? `data:${type};base64,${Buffer.concat(parts).toString('base64')}` : ''
}

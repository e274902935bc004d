import { lookup } from 'node:dns/promises'
import type { Response } from 'undici'
import { publicNetwork, sendRequest, type Network } from './sendRequest'

const LONGEST_WAIT_MS = 10_000
const MOST_BYTES = 200_000

/**
 * A site's icon as an address that holds all of it; an empty one when there is none. Whoever wrote the sources of an
 * answer names the site: it is told nothing of who asks, and can't lead into the user's network.
 */
export async function readSiteIcon(url: string, network = publicNetwork): Promise<string> {
  const request = { method: 'GET', headers: new Headers(), body: undefined, follow: true }
  const signal = AbortSignal.timeout(LONGEST_WAIT_MS)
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
    await findInTurn(site.hostname)
    return network(url)
  }

/** Behind some proxies a name may also belong to the user's network. */
const isPublicSite = ({ protocol, hostname }: URL): boolean =>
  protocol === 'https:' &&
  /\.(?!(?:local|localhost|internal|lan|home|corp|arpa|test)\.?$)[a-z][a-z\d-]*\.?$/.test(hostname)

let lastFound: Promise<unknown> = Promise.resolve()

/** The system finds two names at a time, and some only after long: the way to the model must not wait for icons. */
async function findInTurn(host: string): Promise<void> {
  const found = lastFound.then(() => lookup(host))
  lastFound = found.catch(() => {})
  await found
}

async function pictureIn({ ok, headers, body }: Response): Promise<string> {
  const parts: Uint8Array[] = []
  let size = 0
  for await (const part of (ok && body) || []) {
    size += part.length
    if (size > MOST_BYTES) return ''
    parts.push(part)
  }
  // Some servers don't know the type of their icon; the page tells by its first bytes.
  const type = /^image\/[\w.+-]+/.exec(headers.get('content-type') ?? '')?.[0] ?? 'image/x-icon'
  return size > 0 ? `data:${type};base64,${Buffer.concat(parts).toString('base64')}` : ''
}

/*
 * Tries up to four requests in order and returns the first reply that is a real PNG. The first
 * three carry the source in the URL, as plain text or deflated and base64url-encoded, and the last
 * one posts it as JSON. A request that fails only leads to the next one, so the function returns
 * undefined rather than passing on a network error.
 */
import { deflateRawSync } from 'node:zlib'
import { deployment } from '../../../../shared/deployment'
import { imageSize } from '../pictures/imageSize'

const longestMs = 20_000

/** Has a service draw that whoever distributes the program has named; there is none otherwise. */
export async function askDiagramServices(source: string): Promise<Buffer | undefined> {
  const { diagramServiceUrl: first, secondDiagramServiceUrl: second } = deployment
  const packed = deflateRawSync(source, { level: 9 }).toString('base64url')
  const question = JSON.stringify({ diagram_source: source, diagram_options: {} })
  const requests: [service: string, path: string, body?: string][] = [
    [first, `/img/${encodeURIComponent(source)}?type=png`],
    [first, `/img/${packed}?type=png`],
    [second, `/mermaid/png/${packed}`],
    [second, '/mermaid/png', question],
  ]
  for (const [service, path, body] of requests) {
    const picture = service.startsWith('https://') && (await ask(`${service}${path}`, body))
    if (picture) return picture
  }
  return undefined
}

async function ask(url: string, body: string | undefined): Promise<Buffer | undefined> {
  try {
    const reply = await fetch(url, {
      signal: AbortSignal.timeout(longestMs),
      ...(body && { method: 'POST', body, headers: { 'content-type': 'application/json' } }),
    })
    const picture = Buffer.from(await reply.arrayBuffer())
    return reply.ok && imageSize(picture, 'png') ? picture : undefined
  } catch {
    return undefined // the next one may answer
  }
}

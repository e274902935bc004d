/*
 * Asks the services from the deployment settings for a PNG of a diagram, one request at a time,
 * until one delivers. A service may get the source in several encodings, so a form that it refuses
 * doesn't rule it out. When no request succeeds, the result is undefined and the caller has to
 * report its own error.
 */
import { deflateRawSync } from 'node:zlib'
import { deployment } from '../../../../shared/deployment'
import { imageSize } from '../pictures/imageSize'

const timeoutMs = 20_000

/** Requests a diagram's picture from the services configured for this build. By default there are none. */
export async function drawWithServices(source: string): Promise<Buffer | undefined> {
  const { diagramServiceUrl: first, secondDiagramServiceUrl: second } = deployment
  const packed = deflateRawSync(source, { level: 9 }).toString('base64url')
  const jsonBody = JSON.stringify({ diagram_source: source, diagram_options: {} })
  const requests: [service: string, path: string, body?: string][] = [
    [first, `/img/${encodeURIComponent(source)}?type=png`],
    [first, `/img/${packed}?type=png`],
    [second, `/mermaid/png/${packed}`],
    [second, '/mermaid/png', jsonBody],
  ]
  for (const [service, path, body] of requests) {
    const picture = service.startsWith('https://') && (await requestPicture(`${service}${path}`, body))
    if (picture) return picture
  }
  return undefined
}

async function requestPicture(url: string, body: string | undefined): Promise<Buffer | undefined> {
  try {
    const reply = await fetch(url, {
      signal: AbortSignal.timeout(timeoutMs),
      ...(body && { method: 'POST', body, headers: { 'content-type': 'application/json' } }),
    })
    // The body is read inside the try block and under the same time limit, so a reply that stalls
    // halfway also ends as undefined. A successful status isn't enough, because an error page can
    // have one too; the bytes must also have the size header of a PNG.
    const picture = Buffer.from(await reply.arrayBuffer())
    return reply.ok && imageSize(picture, 'png') ? picture : undefined
  } catch {
    return undefined // try the next request
  }
}

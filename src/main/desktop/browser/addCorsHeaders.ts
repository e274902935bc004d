/*
 * Intercepts the session's requests to the cloud service, so that the page may read the responses.
 * `onPaused` sees a request before it is sent and again when its response arrives. It answers
 * preflights itself, lets other requests continue, and replaces the CORS headers of responses.
 */
import type { Protocol } from 'devtools-protocol'
import type { PipeSession } from './browserPipe'

/** Adds CORS headers to the responses of the cloud service, because the service doesn't know the page's origin. */
export async function addCorsHeaders(
  session: PipeSession,
  serviceOrigin: string,
  pageOrigin: string,
): Promise<void> {
  const allow = [
    { name: 'access-control-allow-origin', value: pageOrigin },
    { name: 'access-control-allow-headers', value: 'authorization, content-type, x-api-key' },
    { name: 'access-control-allow-methods', value: 'GET, POST, PUT, DELETE' },
  ]
  const onPaused = async (event: Protocol.Fetch.RequestPausedEvent) => {
    const { requestId, request, responseStatusCode } = event
    if (request.method === 'OPTIONS') {
      return session.send('Fetch.fulfillRequest', { requestId, responseCode: 204, responseHeaders: allow })
    }
    // Without a status code, the request hasn't been sent yet.
    if (responseStatusCode === undefined) return session.send('Fetch.continueRequest', { requestId })
    // The service's own headers must go, because browsers reject a response with two allowed
    // origins.
    const kept = (event.responseHeaders ?? []).filter(({ name }) => !/^access-control-allow-/i.test(name))
    return session.send('Fetch.continueResponse', {
      requestId,
      responseCode: responseStatusCode,
      responseHeaders: [...kept, ...allow],
    })
  }
  // Listens before `Fetch.enable`, as a paused request waits until it is answered.
  session.on('Fetch.requestPaused', (event) => void onPaused(event).catch(() => {})) // the request may have ended
  const urlPattern = `${serviceOrigin}/*`
  await session.send('Fetch.enable', {
    patterns: [
      { urlPattern, requestStage: 'Request' },
      { urlPattern, requestStage: 'Response' },
    ],
  })
}

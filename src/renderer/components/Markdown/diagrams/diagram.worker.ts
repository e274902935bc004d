/*
 * Renders mermaid source to SVG in a worker and answers with the first attempt that succeeds.
 */
import { initialize, render } from 'mermaid'
import { diagramAttempts } from '../../../../shared/text/diagramAttempts'
import { handleWorkerRequests } from '../workerCalls'
import type { DiagramRequest } from './drawDiagram'

handleWorkerRequests(async ({ source, isLight }: DiagramRequest): Promise<string> => {
  // Mermaid keeps its configuration globally, so the theme is set again for each request.
  initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    theme: isLight ? 'default' : 'dark',
    flowchart: { curve: 'basis', padding: 20, nodeSpacing: 50, rankSpacing: 50 },
  })
  let reason: unknown
  for (const attempt of diagramAttempts(source))
    try {
      return (await render(`diagram-${crypto.randomUUID()}`, attempt)).svg
    } catch (error) {
      // If all attempts fail, the first one's error is reported.
      reason ??= error
    }
  throw reason
})

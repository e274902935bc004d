import { initialize, render } from 'mermaid'
import { answerWith } from '../workerCalls'
import type { DiagramQuestion } from './drawDiagram'
import { normalizeDiagramSource } from './normalizeDiagramSource'

/** As written; only what can't be drawn is cleaned, and tried with other lines between its boxes. */
function* attempts(source: string): Generator<string> {
  yield source
  const clean = normalizeDiagramSource(source)
  yield clean
  for (const curve of ['linear', 'basis']) yield `%%{init: {'flowchart': {'curve': '${curve}'}}}%%\n${clean}`
}

answerWith(async ({ source, isLight }: DiagramQuestion): Promise<string> => {
  initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    theme: isLight ? 'default' : 'dark',
    flowchart: { curve: 'basis', padding: 20, nodeSpacing: 50, rankSpacing: 50 },
  })
  let reason: unknown
  for (const attempt of attempts(source))
    try {
      return (await render(`diagram-${crypto.randomUUID()}`, attempt)).svg
    } catch (error) {
      reason ??= error
    }
  throw reason
})

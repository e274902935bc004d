import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { HiddenPages } from '../../../desktop/browser/hiddenPages'
import { diagramAttempts } from '../../../../shared/text/diagramAttempts'
import { drawOffline, type Drawing } from '../pictures/drawOffline'

/** Draws a Mermaid diagram as PNG. Rejects with the error in the source if there is one. */
export function drawInPage(pages: HiddenPages, source: string): Promise<Drawing> {
  return drawOffline(pages, async (session) => {
    const library = createRequire(import.meta.url).resolve('mermaid/dist/mermaid.min.js')
    await session.send('Runtime.evaluate', { expression: await readFile(library, 'utf8') })
    return `(${showDiagram})(${JSON.stringify([...diagramAttempts(source)])})`
  })
}

/** The source of a function that runs in the page, so it can't use anything from this module. */
const showDiagram = `async (attempts) => {
  mermaid.initialize({
    startOnLoad: false,
    securityLevel: 'strict',
    theme: 'default',
    fontFamily: '"Microsoft YaHei", "SimHei", sans-serif',
  })
  let reason
  for (const source of attempts)
    try {
      const { svg } = await mermaid.render('diagram', source)
      document.body.style.margin = 0
      document.body.innerHTML = svg
      const drawn = document.querySelector('svg')
      const { width, height } = drawn.viewBox.baseVal
      drawn.style.cssText += \`;display: block; max-width: none; width: \${width}px; height: \${height}px\`
      return { width: Math.ceil(width), height: Math.ceil(height) }
    } catch (error) {
      reason ??= error
    }
  throw reason
}`

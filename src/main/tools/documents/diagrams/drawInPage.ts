import { readFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import type { HiddenPage, HiddenPages } from '../../../desktop/browser/hiddenPages'
import { diagramAttempts } from '../../../../shared/text/diagramAttempts'

export interface Diagram {
  png: Buffer
  /** As wide as it is shown, in pixels. */
  width?: number
}

const longestMs = 20_000
/** Twice the size on paper, but no picture that an office program gets slow with. */
const sharpness = 2
const longestSide = 6000

/**
 * Draws a Mermaid diagram as PNG, in a page of its own without a network: what the diagram's text makes the library do
 * reaches nothing else. Rejects with what is wrong in the source.
 */
export async function drawInPage(pages: HiddenPages, source: string): Promise<Diagram> {
  const page = await pages.open({ width: 1200, height: 900 })
  const timer = setTimeout(() => void page.close(), longestMs)
  try {
    return await draw(page, source)
  } finally {
    clearTimeout(timer)
    await page.close()
  }
}

async function draw({ session }: HiddenPage, source: string): Promise<Diagram> {
  await session.send('Network.enable')
  await session.send('Network.emulateNetworkConditions', {
    offline: true,
    latency: 0,
    downloadThroughput: 0,
    uploadThroughput: 0,
  })
  const library = createRequire(import.meta.url).resolve('mermaid/dist/mermaid.min.js')
  await session.send('Runtime.evaluate', { expression: await readFile(library, 'utf8') })
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', {
    expression: `(${showDiagram})(${JSON.stringify([...diagramAttempts(source)])})`,
    awaitPromise: true,
    returnByValue: true,
  })
  if (exceptionDetails) {
    const problem = exceptionDetails.exception?.description ?? exceptionDetails.text
    throw new Error(problem.split('\n')[0])
  }
  const { width, height } = result.value as { width: number; height: number }
  const scale = Math.min(sharpness, longestSide / Math.max(width, height))
  const { data } = await session.send('Page.captureScreenshot', {
    format: 'png',
    captureBeyondViewport: true,
    clip: { x: 0, y: 0, width, height, scale },
  })
  return { png: Buffer.from(data, 'base64'), width }
}

/** Runs in the page, so it stands on nothing outside itself. */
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

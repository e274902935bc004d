import type { HiddenPages } from '../../../desktop/browser/hiddenPages'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
import type { ToolRegistry } from '../../registry/ToolRegistry'
import { imageSize } from '../pictures/imageSize'
import { drawWithServices } from './drawWithServices'
import type { Drawing } from '../pictures/drawOffline'
import { drawInPage } from './drawInPage'

/** The name of the drawing tool that a plugin can provide. */
const pluginTool = 'plugin:mermaid-render:render-mermaid'

/** Draws the Mermaid source of a diagram. Rejects with the error in the source if there is one. */
export type DrawDiagram = (source: string) => Promise<Drawing>

/**
 * Creates a function that draws a diagram with the user's plugin, else with the local browser, else with a configured
 * service.
 */
export function createDiagramPainter(pages: HiddenPages, registry: ToolRegistry): DrawDiagram {
  const queue = new KeyedQueue() // one at a time, because parallel drawings could exceed the time limit
  return async (source) => {
    const png = await drawWithPlugin(registry, source)
    if (png) return { png }
    try {
      return await queue.run('page', () => drawInPage(pages, source))
    } catch (error) {
      const drawn = await drawWithServices(source)
      if (drawn) return { png: drawn }
      throw error
    }
  }
}

async function drawWithPlugin(registry: ToolRegistry, code: string): Promise<Buffer | undefined> {
  if (!registry.getTool(pluginTool)) return undefined
  const answer = await registry.executeTool(pluginTool, { code }).catch(() => undefined) // the browser can draw it instead
  const { pngBase64 } = typeof answer === 'object' ? answer : {}
  const png = Buffer.from(typeof pngBase64 === 'string' ? pngBase64 : '', 'base64')
  return imageSize(png, 'png') && png
}

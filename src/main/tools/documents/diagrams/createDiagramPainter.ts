import type { HiddenPages } from '../../../desktop/browser/hiddenPages'
import { KeyedQueue } from '../../../../shared/KeyedQueue'
import type { ToolRegistry } from '../../registry/ToolRegistry'
import { imageSize } from '../pictures/imageSize'
import { askDiagramServices } from './askDiagramServices'
import type { Drawing } from '../pictures/drawOffline'
import { drawInPage } from './drawInPage'

/** A tool that an installed plugin may bring. */
const pluginTool = 'plugin:mermaid-render:render-mermaid'

/** Draws the Mermaid source of a diagram; rejects with what is wrong in it. */
export type DrawDiagram = (source: string) => Promise<Drawing>

/** The user's plugin comes first, then this machine's browser, then a service if one is set up. */
export function createDiagramPainter(pages: HiddenPages, registry: ToolRegistry): DrawDiagram {
  const turns = new KeyedQueue() // side by side, many would all take too long
  return async (source) => {
    const png = await drawWithPlugin(registry, source)
    if (png) return { png }
    try {
      return await turns.run('page', () => drawInPage(pages, source))
    } catch (error) {
      const drawn = await askDiagramServices(source)
      if (drawn) return { png: drawn }
      throw error
    }
  }
}

async function drawWithPlugin(registry: ToolRegistry, code: string): Promise<Buffer | undefined> {
  if (!registry.getTool(pluginTool)) return undefined
  const answer = await registry.executeTool(pluginTool, { code }).catch(() => undefined) // we can draw it too
  const { pngBase64 } = typeof answer === 'object' ? answer : {}
  const png = Buffer.from(typeof pngBase64 === 'string' ? pngBase64 : '', 'base64')
  return imageSize(png, 'png') && png
}

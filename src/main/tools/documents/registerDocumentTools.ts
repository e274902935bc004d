import type { ResolveOutputDir } from '../../workspace/folders/outputFolder'
import type { DrawDiagram } from './diagrams/createDiagramPainter'
import type { ToolRegistry } from '../registry/ToolRegistry'
import { XlsxGenerateTool } from './sheets/XlsxGenerateTool'
import { PptxGenerateTool } from './slides/PptxGenerateTool'
import { DocxGenerateTool } from './word/DocxGenerateTool'

/** The tools that write Word, PowerPoint and Excel files. */
export function registerDocumentTools(
  registry: ToolRegistry,
  resolveOutputDir: ResolveOutputDir,
  drawDiagram?: DrawDiagram,
): void {
  registry.registerTool(new DocxGenerateTool(resolveOutputDir, drawDiagram))
  registry.registerTool(new PptxGenerateTool(resolveOutputDir))
  registry.registerTool(new XlsxGenerateTool(resolveOutputDir))
}

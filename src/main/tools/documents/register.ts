import type { ToolRegistry } from '../framework/ToolRegistry'
import type { DocumentServices } from './outputFile'
import { XlsxGenerateTool } from './sheets/XlsxGenerateTool'
import { PptxGenerateTool } from './slides/PptxGenerateTool'
import { DocxGenerateTool } from './word/DocxGenerateTool'

export { writeWordFile } from './word/writeWordFile'

/** The tools that write Word, PowerPoint and Excel files. */
export function registerDocumentTools(registry: ToolRegistry, services: DocumentServices): void {
  registry.registerTool(new DocxGenerateTool(services))
  registry.registerTool(new PptxGenerateTool(services))
  registry.registerTool(new XlsxGenerateTool(services))
}

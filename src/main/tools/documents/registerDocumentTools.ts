import type { ResolveOutputDir } from '../../workspace/folders/outputFolder'
import type { Painters } from './pictures/painters'
import type { ToolRegistry } from '../registry/ToolRegistry'
import { XlsxGenerateTool } from './sheets/XlsxGenerateTool'
import { PptxGenerateTool } from './slides/PptxGenerateTool'
import { DocxGenerateTool } from './word/DocxGenerateTool'

/** Registers the tools that create Word, PowerPoint and Excel files. */
export function registerDocumentTools(
  registry: ToolRegistry,
  resolveOutputDir: ResolveOutputDir,
  painters?: Painters,
): void {
  registry.registerTool(new DocxGenerateTool(resolveOutputDir, painters))
  registry.registerTool(new PptxGenerateTool(resolveOutputDir, painters))
  registry.registerTool(new XlsxGenerateTool(resolveOutputDir))
}

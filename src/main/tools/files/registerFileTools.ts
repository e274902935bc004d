import type { ToolRegistry } from '../framework/ToolRegistry'
import { ApplyPatchTool } from './applyPatch'
import { CodeInsertTool } from './codeInsert'
import { ContentSearchTool } from './contentSearch'
import { FileAppendTool } from './fileAppend'
import { FileDeleteTool } from './fileDelete'
import { FileListTool } from './fileList'
import { FileReadTool } from './fileRead'
import { FileSearchTool } from './fileSearch'
import type { FileToolServices } from './FileTool'
import { CodeEditTool, ReplaceInFileTool } from './replaceInFile'
import { FileWriteTool, WriteToFileTool } from './writeFile'

export function registerFileTools(registry: ToolRegistry, services: FileToolServices): void {
  const tools = [
    FileListTool,
    FileReadTool,
    FileSearchTool,
    ContentSearchTool,
    FileWriteTool,
    WriteToFileTool,
    FileAppendTool,
    FileDeleteTool,
    CodeInsertTool,
    ReplaceInFileTool,
    CodeEditTool,
    ApplyPatchTool,
  ]
  for (const Tool of tools) registry.registerTool(new Tool(services))
}

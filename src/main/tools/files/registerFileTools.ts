import type { WithFolderGrantRetry } from '../../workspace/folderGrant'
import type { ToolRegistry } from '../framework/ToolRegistry'
import { ApplyPatchTool } from './applyPatch'
import { CodeInsertTool } from './codeInsert'
import { ContentSearchTool } from './contentSearch'
import { FileAppendTool } from './fileAppend'
import { FileDeleteTool } from './fileDelete'
import { FileListTool } from './fileList'
import { FileReadTool } from './fileRead'
import { FileSearchTool } from './fileSearch'
import { createFolderAccess } from './folderAccess'
import { CodeEditTool, ReplaceInFileTool } from './replaceInFile'
import { FolderSearch } from './search/FolderSearch'
import { FileWriteTool, WriteToFileTool } from './writeFile'

/** Answers how to end what the tools keep running. */
export function registerFileTools(registry: ToolRegistry, withGrant: WithFolderGrantRetry): () => void {
  const services = { access: createFolderAccess(withGrant), search: new FolderSearch() }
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
  return () => services.search.close()
}

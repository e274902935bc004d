/*
 * Creates the tools of the list with one common set of services and adds them to the registry in
 * that order. The tools share one folder access, built from the grant retry that the caller
 * supplies, and one folder search. The function handed back holds on to that search, so the caller
 * has to keep it until the tools are no longer used.
 */
import type { WithFolderGrantRetry } from '../../workspace/folders/folderGrant'
import type { ToolRegistry } from '../registry/ToolRegistry'
import { ApplyPatchTool } from './ApplyPatchTool'
import { CodeInsertTool } from './CodeInsertTool'
import { CodeLintTool } from './CodeLintTool'
import { ContentSearchTool } from './ContentSearchTool'
import { FileAppendTool } from './FileAppendTool'
import { FileDeleteTool } from './FileDeleteTool'
import { FileListTool } from './FileListTool'
import { FileReadTool } from './FileReadTool'
import { FileSearchTool } from './FileSearchTool'
import { createFolderAccess } from '../../workspace/folders/folderAccess'
import { CodeEditTool, ReplaceInFileTool } from './ReplaceInFileTool'
import { FolderSearch } from '../../workspace/search/FolderSearch'
import type { FileToolServices } from './FileTool'
import { FileWriteTool, WriteToFileTool } from './FileWriteTool'

/**
 * Registers the file tools.
 * @returns a function that stops the processes of the search
 */
export function registerFileTools(
  registry: ToolRegistry,
  withGrant: WithFolderGrantRetry,
  others: Pick<FileToolServices, 'languageServers' | 'userName'> = {},
): () => void {
  // `others` may be left out, so a tool can be built without `languageServers` or `userName`.
  const services = { access: createFolderAccess(withGrant), search: new FolderSearch(), ...others }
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
    CodeLintTool,
  ]
  for (const Tool of tools) registry.registerTool(new Tool(services))
  // Closing ends the search but leaves the tools in the registry.
  return () => services.search.close()
}

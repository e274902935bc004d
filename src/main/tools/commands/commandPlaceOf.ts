import { resolve } from 'node:path'
import { expandHomePath } from '../../base/files/paths'
import { outputFolderForCommands } from '../../workspace/folders/outputFolder'
import { currentFolder, folderOfRelativePath, workspaceOf } from '../../workspace/folders/pathRules'
import type { ToolArgs, ToolContext } from '../registry/types'
import { firstCdTarget } from './reading/finalFolder'
import type { CommandPlace } from './types'

/**
 * Returns where a tool's command runs and which folders it may use. Any check before the command runs has to use this
 * function, too.
 */
export function commandPlaceOf({ command, cwd }: ToolArgs, context: ToolContext = {}): CommandPlace {
  const { allowedPaths, permissions, earlierCalls } = context
  const outputDir = context.outputDir && outputFolderForCommands(context.outputDir)
  const workspace = resolve(expandHomePath(workspaceOf(context)))
  const given = typeof cwd === 'string' ? cwd : ''
  const wanted = resolve(folderOfRelativePath(given, context), expandHomePath(given))
  // A command such as `cd web && …` is relative to the folder in which its path exists.
  const target = firstCdTarget(String(command ?? '')) ?? ''
  const folder = wanted === currentFolder(context) ? folderOfRelativePath(target, context) : wanted
  const { mayConnect } = context
  return { workspace, allowedPaths, permissions, outputDir, earlierCalls, folder, mayConnect }
}

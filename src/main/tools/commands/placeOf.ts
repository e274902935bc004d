import { resolve } from 'node:path'
import { expandHomePath } from '../../base/files/paths'
import { currentFolder, folderOfRelativePath, workspaceOf } from '../../workspace/folders/pathRules'
import type { ToolArgs, ToolContext } from '../registry/types'
import { firstCdTarget } from './reading/finalFolder'
import type { CommandPlace } from './types'

/** Where a tool's command runs. Whoever judges the call before it runs must ask here too. */
export function placeOf({ command, cwd }: ToolArgs, context: ToolContext = {}): CommandPlace {
  const { allowedPaths, permissions, outputDir, earlierCalls } = context
  const workspace = resolve(expandHomePath(workspaceOf(context)))
  const given = typeof cwd === 'string' ? cwd : ''
  const wanted = resolve(folderOfRelativePath(given, context), expandHomePath(given))
  // `cd web && …` starts where its path does.
  const target = firstCdTarget(String(command ?? '')) ?? ''
  const folder = wanted === currentFolder(context) ? folderOfRelativePath(target, context) : wanted
  return { workspace, allowedPaths, permissions, outputDir, earlierCalls, folder }
}

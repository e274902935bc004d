import { isAbsolute, resolve } from 'node:path'
import { getDefaultWorkspacePath } from '../../system/defaultWorkspace'
import { expandHomePath, isPathAllowed } from '../../system/pathRules'
import type { ToolContext } from '../framework/types'

export interface RunFolder {
  folder: string
  workspace: string
  /** The wanted folder, when it may not be used and the workspace serves in its place. */
  refused?: string
}

/** Where a shell call runs. Whoever judges the call before it runs must ask here too. */
export function runFolderOf(cwd: string | undefined, context: ToolContext = {}): RunFolder {
  const workspace = resolve(expandHomePath(context.workspacePath || getDefaultWorkspacePath()))
  const wanted = expandHomePath(cwd || context.currentCwd || workspace)
  if (!isAbsolute(wanted)) return { folder: resolve(workspace, wanted), workspace }
  return isPathAllowed(wanted, workspace, context.allowedPaths)
    ? { folder: resolve(wanted), workspace }
    : { folder: workspace, workspace, refused: wanted }
}

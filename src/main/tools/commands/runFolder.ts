import { isAbsolute, resolve } from 'node:path'
import { getDefaultWorkspacePath } from '../../workspace/folders/defaultWorkspace'
import { isFolder } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import type { ToolArgs, ToolContext } from '../registry/types'
import { firstCdTarget } from './reading/finalFolder'

export interface RunFolder {
  folder: string
  workspace: string
  /** The wanted folder, when it may not be used and the workspace serves in its place. */
  refused?: string
}

/** Where a shell call runs. Whoever judges the call before it runs must ask here too. */
export function runFolderOf({ command, cwd }: ToolArgs, context: ToolContext = {}): RunFolder {
  const workspace = resolve(expandHomePath(context.workspacePath || getDefaultWorkspacePath()))
  const current = context.currentCwd || workspace
  const usual = beginsAt(workspace, String(command ?? ''), current) ? workspace : current
  const wanted = expandHomePath(typeof cwd === 'string' && cwd ? cwd : usual)
  if (!isAbsolute(wanted)) return { folder: resolve(workspace, wanted), workspace }
  return isPathAllowed(wanted, workspace, context.allowedPaths)
    ? { folder: resolve(wanted), workspace }
    : { folder: workspace, workspace, refused: wanted }
}

/** Many models write `cd web && …` each time, as if every command began in the workspace. */
function beginsAt(workspace: string, command: string, current: string): boolean {
  const target = firstCdTarget(command)
  return target !== undefined && !isFolder(resolve(current, target)) && isFolder(resolve(workspace, target))
}

import { isAbsolute, resolve } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import { expandHomePath } from '../../base/files/paths'
import { isPathAllowed, workspaceOf } from '../../workspace/folders/pathRules'
import type { ToolArgs, ToolContext } from '../registry/types'
import { firstCdTarget } from './reading/finalFolder'
import type { CommandPlace } from './types'

/** Where a tool's command runs. Whoever judges the call before it runs must ask here too. */
export function placeOf({ command, cwd }: ToolArgs, context: ToolContext = {}): CommandPlace {
  const { allowedPaths, outputDir, goal, earlierCalls } = context
  const workspace = resolve(expandHomePath(workspaceOf(context)))
  const current = context.currentCwd || workspace
  const usual = beginsAt(workspace, String(command ?? ''), current) ? workspace : current
  const wanted = expandHomePath(typeof cwd === 'string' && cwd ? cwd : usual)
  const around = { workspace, allowedPaths, outputDir, goal, earlierCalls }
  if (!isAbsolute(wanted)) return { ...around, folder: resolve(workspace, wanted) }
  return isPathAllowed(wanted, workspace, allowedPaths)
    ? { ...around, folder: resolve(wanted) }
    : { ...around, folder: workspace, refused: wanted }
}

/** Many models write `cd web && …` each time, as if every command began in the workspace. */
function beginsAt(workspace: string, command: string, current: string): boolean {
  const target = firstCdTarget(command)
  return target !== undefined && !isFolder(resolve(current, target)) && isFolder(resolve(workspace, target))
}

import { tmpdir } from 'node:os'
import { basename, relative } from 'node:path'
import type { AgentState } from '../task/state'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { resolveToolPath, workspaceOf } from '../../workspace/folders/pathRules'
import type { ToolContext } from '../../tools/registry/types'
import { consentFor } from '../../tools/commands/guards/judgeCommand'
import { placeOf } from '../../tools/commands/placeOf'

/** Whether a call may destroy what the user still needs, and therefore waits for consent. */
export function isDestructive(
  toolName: string,
  args: Record<string, unknown>,
  task: Pick<AgentState, 'goal' | 'workspacePath' | 'allowedPaths'> & { currentCwd?: string },
): boolean {
  if (toolName === 'shell-exec') return Boolean(consentFor(String(args.command ?? ''), placeOf(args, task)))
  if (toolName === 'code-exec') {
    const code = String(args.code ?? '')
    return Boolean(consentFor({ program: 'node', args: [], code }, placeOf({}, task)))
  }
  if (toolName !== 'file-delete') return false
  const path = deletedPath(String(args.path ?? ''), task)
  // A project may itself lie in a temporary folder; what counts is the place inside it.
  const workspace = realPathOf(workspaceOf(task))
  const place = isNamedInside(workspace, path) ? relative(workspace, path) : path
  return !isTemporaryPath(place) && !goalRequestsDeletion(task.goal, path)
}

/** The file that the tool will delete, links on the way followed; the text itself where the tool will refuse it. */
function deletedPath(path: string, task: ToolContext): string {
  try {
    return entryPathOf(resolveToolPath(path, task, 'delete'))
  } catch {
    return path
  }
}

function isTemporaryPath(path: string): boolean {
  const name = path.toLowerCase()
  return (
    name.startsWith(`${tmpdir().toLowerCase()}/`) ||
    /(?:\.(?:tmp|temp|part|swp)|~)$/.test(name) ||
    /(?:^|[\\/])(?:\.tmp|\.cache|tmp|__pycache__|\.agent-tmp|coverage|node_modules[\\/]\.cache)(?:[\\/]|$)/.test(
      name,
    )
  )
}

const deletionWords = /删除|删掉|删去|移除|清理|清除|干掉|\b(?:remove|delete|del|rm)\b/i

/** The user asked for this very file to go. */
function goalRequestsDeletion(goal: string, path: string): boolean {
  return path !== '' && deletionWords.test(goal) && goal.includes(basename(path))
}

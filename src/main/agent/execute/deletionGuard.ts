import { tmpdir } from 'node:os'
import { basename, relative, resolve } from 'node:path'
import type { AgentState } from '../../engine/state/state'

/** Whether a call may destroy what the user still needs, and therefore waits for consent. */
export function isDestructive(
  toolName: string,
  args: Record<string, unknown>,
  { goal, workspacePath }: Pick<AgentState, 'goal' | 'workspacePath'>,
): boolean {
  if (toolName === 'shell-exec') return deletesByCommand(String(args.command ?? ''))
  if (toolName !== 'file-delete') return false
  const path = String(args.path ?? '').trim()
  // A project may itself lie in a temporary folder; what counts is the place inside it.
  const place = relative(workspacePath, resolve(workspacePath, path))
  return !isTemporaryPath(place.startsWith('..') ? path : place) && !goalRequestsDeletion(goal, path)
}

/** Anywhere in the text: the command may stand inside another one's quotes. */
const deletion =
  /(?:^|[\s;&|("'`/\\])(?:rm|rmdir|unlink|shred|del|erase|rd|remove-item|mkfs\S*|dd)(?:\.exe)?(?=\s|$)|\s-delete\b|\bgit\s+(?:clean|reset\s+--hard|checkout\s+(?:--|\.)|restore)\b|\brm(?:Sync|dir|dirSync|tree)?\s*\(/i
const onlyRebuildable =
  /^\s*rm(?:\s+-[rf]+)*(?:\s+(?:\.\/)?(?:node_modules|dist|build|coverage|\.cache)\/?)+\s*$/

function deletesByCommand(command: string): boolean {
  return command.split(/&&|\|\||[;&|\n]/).some((part) => deletion.test(part) && !onlyRebuildable.test(part))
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

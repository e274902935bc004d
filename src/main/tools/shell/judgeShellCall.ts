import type { ToolArgs, ToolContext } from '../framework/types'
import { classifyDestructiveCommand, type DestructiveVerdict } from './guards/deletions'
import { runFolderOf } from './runFolder'

/**
 * What a call of the shell tool would destroy, judged in the folder where it will run. "confirm" must be
 * asked first; the tool itself refuses "block".
 */
export function judgeShellCall({ command, cwd }: ToolArgs, context: ToolContext): DestructiveVerdict {
  const { folder } = runFolderOf(typeof cwd === 'string' ? cwd : undefined, context)
  return classifyDestructiveCommand(String(command ?? ''), folder)
}

import type { ToolArgs, ToolContext } from '../registry/types'
import { classifyDestructiveCommand, type DestructiveVerdict } from './guards/deletions'
import { runFolderOf } from './runFolder'

/**
 * What a call of the shell tool would destroy, judged in the folder where it will run. "confirm" must be
 * asked first; the tool itself refuses "block", and whatever would delete in another folder than was meant.
 */
export function judgeShellCall(args: ToolArgs, context: ToolContext): DestructiveVerdict {
  const { folder, refused } = runFolderOf(args, context)
  const verdict = classifyDestructiveCommand(String(args.command ?? ''), folder)
  return refused && verdict.kind === 'confirm' ? { ...verdict, kind: 'block' } : verdict
}

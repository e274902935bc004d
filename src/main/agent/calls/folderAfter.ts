import type { ToolArgs, ToolContext } from '../../tools/registry/types'
import { placeOf } from '../../tools/commands/placeOf'
import { folderAfter as folderAfterCommand } from '../../tools/commands/reading/finalFolder'

/** The folder in which a command has ended, where the next one goes on. */
export function folderAfter(args: ToolArgs, context: ToolContext): string {
  return folderAfterCommand(String(args.command ?? ''), placeOf(args, context))
}

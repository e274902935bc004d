import { existsSync } from 'node:fs'
import { isPathAllowed } from '../../workspace/folders/pathRules'
import type { ToolArgs, ToolContext } from '../../tools/registry/types'
import { extractCommandFinalCwd } from '../../tools/commands/reading/finalFolder'
import { runFolderOf } from '../../tools/commands/runFolder'

/** The folder in which a command has ended, where the next one goes on; nothing when the task may not work there. */
export function folderAfter(args: ToolArgs, context: ToolContext): string | undefined {
  const { folder, workspace } = runFolderOf(args, context)
  const final = extractCommandFinalCwd(String(args.command ?? ''), folder)
  return existsSync(final) && isPathAllowed(final, workspace, context.allowedPaths) ? final : undefined
}

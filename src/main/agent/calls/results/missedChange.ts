import { resolve } from 'node:path'
import type { MissedChange } from '../../../../shared/agent/work'
import type { ToolContext } from '../../../tools/registry/types'
import type { PreparedCall } from '../PreparedCall'

interface FailedCall extends PreparedCall {
  /** False for a call that broke off. */
  hasRun: boolean
}

/** A tool that doesn't exist, by whose name one knows what it was called for. */
const writesFile =
  /(?:creat|writ|edit|sav|append|delet|updat).*file|file.*(?:creat|writ|edit|sav|append|delet|updat)/i

/** What a failed call was to change. Whoever only looks changes nothing, and a command has run even so. */
export function missedChange(call: FailedCall): MissedChange | undefined {
  const { name, args, tool, context, effects, hasRun } = call
  if (!tool) return writesFile.test(name) ? onlyFiles(args.path, context) : undefined
  if (tool.makesDocuments) return { isDocument: true }
  const { writes, mayWriteAnything, usesNetwork } = effects
  if (!hasRun) return writes.length > 0 ? { files: writes } : {}
  return tool.onlyReads || mayWriteAnything || usesNetwork ? undefined : {}
}

function onlyFiles(path: unknown, { workspacePath = '' }: ToolContext): MissedChange {
  return typeof path === 'string' ? { files: [resolve(workspacePath, path)] } : {}
}

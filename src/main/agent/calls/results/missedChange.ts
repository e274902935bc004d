import type { MissedChange } from '../../../../shared/agent/work'
import type { PreparedCall } from '../PreparedCall'

interface FailedCall extends PreparedCall {
  /** False for a call that broke off. */
  hasRun: boolean
}

/** What a failed call was to change. A look changes nothing, and a command has run even so. */
export function missedChange(call: FailedCall): MissedChange | undefined {
  const { tool, effects, hasRun } = call
  if (!tool) return undefined
  if (tool.makesDocuments) return { isDocument: true }
  const { writes, canWriteAnything, usesNetwork } = effects
  if (!hasRun) return writes.length > 0 ? { files: writes } : {}
  return tool.onlyReads || canWriteAnything || usesNetwork ? undefined : {}
}

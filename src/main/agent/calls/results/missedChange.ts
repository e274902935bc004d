import type { MissedChange } from '../../../../shared/agent/work'
import type { PreparedCall } from '../PreparedCall'

interface FailedCall extends PreparedCall {
  /** False if the call was refused or incomplete. */
  hasRun: boolean
}

/**
 * Returns the change that a failed call should have made. Undefined for calls that only read, and for commands, which
 * have run despite the error.
 */
export function missedChange(call: FailedCall): MissedChange | undefined {
  const { tool, effects, hasRun } = call
  if (!tool) return undefined
  if (tool.makesDocuments) return { isDocument: true }
  const { writes, canWriteAnything, usesNetwork } = effects
  if (!hasRun) return writes.length > 0 ? { files: writes } : {}
  return tool.onlyReads || canWriteAnything || usesNetwork ? undefined : {}
}

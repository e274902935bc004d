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
  const { writes, canWriteAnything, usesNetwork } = effects
  // An image from a service can also be replaced by a file of another type.
  if (tool.makesDocuments) return usesNetwork ? {} : { isDocument: true }
  if (!hasRun) return writes.length > 0 ? { files: writes } : {}
  return tool.onlyReads || canWriteAnything || usesNetwork ? undefined : {}
}

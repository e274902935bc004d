import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { parseRecord } from '../../../../shared/record'
import { hasChanged, isRepeated, isSameCall } from './isRepeated'

/** How often the same call may be repeated, for example to wait for something. */
const maxWaits = 15

/** Whether a call makes no progress. A failed command does, because its output is useful, as with tests. */
export function makesNoProgress(call: ToolExecutionRecord, earlier: ToolExecutionRecord[]): boolean {
  if (!call.success && parseRecord(call.result)?.exitCode === undefined) return true
  if (isRepeated(call, earlier)) return true
  const isSame = (one: ToolExecutionRecord) => isSameCall(one, call)
  const { beforeContent: before } = call
  // Switching back and forth between two contents is no progress.
  if (hasChanged(call))
    return Boolean(before) && earlier.some((one) => one.beforeContent === before && isSame(one))
  const unchanged = earlier.slice(earlier.findLastIndex(hasChanged) + 1)
  return unchanged.filter(isSame).length >= maxWaits
}

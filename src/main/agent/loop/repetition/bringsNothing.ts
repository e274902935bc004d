import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { parseRecord } from '../../../../shared/record'
import { hasChanged, isRepeated, isSameCall } from './isRepeated'

/** Whoever waits for something looks again and again, though not for ever. */
const mostWaits = 15

/** Whether a call gets the work no further. A command that has failed tells something, too: tests do so all the time. */
export function bringsNothing(call: ToolExecutionRecord, earlier: ToolExecutionRecord[]): boolean {
  if (!call.success && parseRecord(call.result)?.exitCode === undefined) return true
  if (isRepeated(call, earlier)) return true
  const isSame = (one: ToolExecutionRecord) => isSameCall(one, call)
  const { beforeContent: before } = call
  // To and fro between two texts.
  if (hasChanged(call))
    return Boolean(before) && earlier.some((one) => one.beforeContent === before && isSame(one))
  const unchanged = earlier.slice(earlier.findLastIndex(hasChanged) + 1)
  return unchanged.filter(isSame).length >= mostWaits
}

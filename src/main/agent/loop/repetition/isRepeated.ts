import { isDeepStrictEqual } from 'node:util'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'

/** Returns a note for the model if a call has only repeated an earlier one. */
export function repetitionNote(
  call: ToolExecutionRecord,
  earlier: ToolExecutionRecord[],
): string | undefined {
  // If a write has changed nothing, the tool itself says so.
  if (call.isDeclined || writesSameContent(call) || !isRepeated(call, earlier)) return undefined
  return '（这个调用和之前的一次完全相同，结果也相同，其间没有改动过项目文件。）'
}

/** Whether a call repeats an earlier one with the same result, and nothing has changed in between. */
export function isRepeated(call: ToolExecutionRecord, earlier: ToolExecutionRecord[]): boolean {
  if (writesSameContent(call)) return true
  if (waitingCommand.test(String(call.args.command ?? ''))) return false
  const result = withoutTimes(call.result)
  const at = earlier.findLastIndex((one) => isSameCall(one, call) && withoutTimes(one.result) === result)
  return at >= 0 && !earlier.slice(at + 1).some(hasChanged)
}

/** Compares two calls, ignoring the purpose that the model states. */
export function isSameCall(one: ToolExecutionRecord, other: ToolExecutionRecord): boolean {
  const withoutPurpose = (args: ToolExecutionRecord['args']) => ({ ...args, purpose: undefined })
  return one.name === other.name && isDeepStrictEqual(withoutPurpose(one.args), withoutPurpose(other.args))
}

const waitingCommand = /\b(?:sleep|wait|watch|until|while|timeout)\b/i

/** Whether a call has written what the file already contained. */
const writesSameContent = ({ success, beforeContent, changedFiles = [] }: ToolExecutionRecord) =>
  success && typeof beforeContent === 'string' && changedFiles.length === 0

export const hasChanged = ({ changedFiles = [] }: ToolExecutionRecord) => changedFiles.length > 0

/** Removes times, which differ in each test run. */
const withoutTimes = (result: string) =>
  result.replace(/duration_ms:? [\d.]+|[\d.]+ ?m?s\b|\b\d\d?:\d\d(?::\d\d)?\b/g, '')

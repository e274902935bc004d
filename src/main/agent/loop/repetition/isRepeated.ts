import { isDeepStrictEqual } from 'node:util'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'

/** Returns a note for the model if a call has only repeated an earlier one. */
export function repetitionNote(
  call: ToolExecutionRecord,
  earlier: ToolExecutionRecord[],
): string | undefined {
  if (call.isDeclined || !isRepeated(call, earlier)) return undefined
  return writesSameContent(call)
    ? '（写入的内容和文件原有的内容相同，文件没有变化。）'
    : '（这个调用和之前的一次完全相同，结果也相同，其间没有改动过项目文件。）'
}

/** Whether a call repeats an earlier one with the same result, and nothing has changed in between. */
export function isRepeated(call: ToolExecutionRecord, earlier: ToolExecutionRecord[]): boolean {
  if (call.success && writesSameContent(call)) return true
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

const writesSameContent = ({ args, beforeContent }: ToolExecutionRecord) =>
  typeof beforeContent === 'string' && args.content === beforeContent

/** Whether a call has changed files. Writing the same content doesn't count. */
export const hasChanged = (call: ToolExecutionRecord) =>
  (call.changedFiles?.length ?? 0) > 0 && !writesSameContent(call)

/** Removes times, which differ in each test run. */
const withoutTimes = (result: string) =>
  result.replace(/duration_ms:? [\d.]+|[\d.]+ ?m?s\b|\b\d\d?:\d\d(?::\d\d)?\b/g, '')

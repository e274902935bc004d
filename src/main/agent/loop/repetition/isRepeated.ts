import { isDeepStrictEqual } from 'node:util'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'

/** What the model is told of a call that has brought nothing new. */
export function repetitionNote(
  call: ToolExecutionRecord,
  earlier: ToolExecutionRecord[],
): string | undefined {
  if (call.isDeclined || !isRepeated(call, earlier)) return undefined
  return writesWhatStands(call)
    ? '（写入的内容和文件原有的内容相同，文件没有变化。）'
    : '（这个调用和之前的一次完全相同，结果也相同，其间没有改动过项目文件。）'
}

/** Whether a call has brought nothing new: it did what was done before, and nothing has changed since. */
export function isRepeated(call: ToolExecutionRecord, earlier: ToolExecutionRecord[]): boolean {
  if (call.success && writesWhatStands(call)) return true
  if (waits.test(String(call.args.command ?? ''))) return false
  const result = withoutTimes(call.result)
  const at = earlier.findLastIndex((one) => isSameCall(one, call) && withoutTimes(one.result) === result)
  return at >= 0 && !earlier.slice(at + 1).some(hasChanged)
}

/** What a call is for may be told in other words each time. */
export function isSameCall(one: ToolExecutionRecord, other: ToolExecutionRecord): boolean {
  const withoutPurpose = (args: ToolExecutionRecord['args']) => ({ ...args, purpose: undefined })
  return one.name === other.name && isDeepStrictEqual(withoutPurpose(one.args), withoutPurpose(other.args))
}

const waits = /\b(?:sleep|wait|watch|until|while|timeout)\b/i

const writesWhatStands = ({ args, beforeContent }: ToolExecutionRecord) =>
  typeof beforeContent === 'string' && args.content === beforeContent

/** A write of what stands there changes nothing. */
export const hasChanged = (call: ToolExecutionRecord) =>
  (call.changedFiles?.length ?? 0) > 0 && !writesWhatStands(call)

/** The same tests take another time in each run. */
const withoutTimes = (result: string) =>
  result.replace(/duration_ms:? [\d.]+|[\d.]+ ?m?s\b|\b\d\d?:\d\d(?::\d\d)?\b/g, '')

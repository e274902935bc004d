import { isDeepStrictEqual } from 'node:util'
import { nearestToolName } from '../../../models/request/ToolNames'
import type { ToolCall } from '../../../models/request/types'
import { parseJsonToolCallsFromContent } from '../../answers/toolCalls'

/**
 * The calls of one answer; one right behind its like is a slip. Models without tool calls of their own write them into
 * the text; what a model quotes beside real calls is none. A name that no tool has only counts where the text is marked
 * as a call.
 */
export function mergeEffectiveToolCalls(
  text: string,
  nativeCalls: ToolCall[],
  offeredNames: string[],
): ToolCall[] {
  if (nativeCalls.length > 0) return nativeCalls.filter((call, at) => !isSame(call, nativeCalls[at - 1]))
  const isMarked = containsSuspectedToolCallFormat(text)
  return parseJsonToolCallsFromContent(text).flatMap(({ name: written, args }) => {
    const name = nearestToolName(written, offeredNames)
    if (!isMarked && !offeredNames.includes(name)) return []
    return { id: nextToolCallId(), type: 'function', function: { name, arguments: JSON.stringify(args) } }
  })
}

const isSame = (one: ToolCall, other: ToolCall | undefined) =>
  isDeepStrictEqual(one.function, other?.function)

const callMarks = [
  /tool_calls\s*[:[]/i,
  /"tool_calls"\s*:/i,
  /<(?:tool_call|function(?!\w)|invoke[\s>])/i,
  /<[^>]{0,6}DSML/i,
  /function_call/i,
  /\[\s*(?:tool_(?:call|result|use|output)|invoke|function_call|function)\s*\]/i,
]

/** Whether a text looks like a call, readable or not. */
function containsSuspectedToolCallFormat(text: string): boolean {
  return callMarks.some((mark) => mark.test(text))
}

let count = 0

/** Never the same twice, also over a restart. */
function nextToolCallId(): string {
  return `call_${Date.now().toString(36)}_${++count}`
}

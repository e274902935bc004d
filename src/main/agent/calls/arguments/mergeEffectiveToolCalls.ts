import { isDeepStrictEqual } from 'node:util'
import { textOf } from '../../../models/request/messageContent'
import { nearestToolName } from '../../../models/request/ToolNames'
import type { ChatResult, LLMMessage, ToolCall } from '../../../models/request/types'
import { writtenCalls } from '../../answers/writtenCalls'

interface EffectiveAnswer {
  /** Without the calls that were written into it. */
  text: string
  calls: ToolCall[]
  /** The text breaks off in a call. */
  hasBrokenCall: boolean
}

/**
 * The calls of one answer. Some models know no tool calls and write them at the end of the text; what a model writes that
 * has called a tool properly in this conversation is text.
 */
export function mergeEffectiveToolCalls(
  { content: text, toolCalls, hasToolsInText }: ChatResult,
  conversation: LLMMessage[],
  offeredNames: string[],
): EffectiveAnswer {
  const plain = {
    text,
    calls: toolCalls.filter((call, at) => !isSame(call, toolCalls[at - 1])),
    hasBrokenCall: false,
  }
  if (toolCalls.length > 0 || (!hasToolsInText && conversation.some(hasCalled))) return plain
  const found = writtenCalls(text, hasToolsInText)
  const written = text.slice(found?.start)
  if (!found || isQuoted(written, conversation)) return plain
  const names = found.calls.map(({ name }) => nearestToolName(name, offeredNames))
  const hasBrokenCall = found.calls.length === 0
  const isOffered = hasBrokenCall
    ? offeredNames.some((name) => plainName(written).includes(plainName(name)))
    : names.every((name) => offeredNames.includes(name))
  if (!isOffered) return plain
  const calls = found.calls.map(({ args }, at): ToolCall => {
    const call = { name: names[at] ?? '', arguments: JSON.stringify(args) }
    return { id: nextToolCallId(), type: 'function', function: call, isWritten: true }
  })
  return { text: text.slice(0, found.start).trimEnd(), calls, hasBrokenCall }
}

const plainName = (text: string) => text.toLowerCase().replaceAll('_', '-')

const isSame = (one: ToolCall, other: ToolCall | undefined) =>
  isDeepStrictEqual(one.function, other?.function)

const hasCalled = ({ tool_calls: calls = [] }: LLMMessage) => calls.some(({ isWritten }) => !isWritten)

/** Whether a text stands in a file, a page or a message that the model was shown. */
function isQuoted(text: string, conversation: LLMMessage[]): boolean {
  const quote = bare(text)
  return conversation.some((message) => message.role !== 'assistant' && bare(textOf(message)).includes(quote))
}

/** Results of tools are JSON, in which quotes and line ends are written otherwise. */
const bare = (text: string) => text.replace(/\\+[nrt]|[\s\\"`]/g, '')

let count = 0

/** Never the same twice, also over a restart. */
function nextToolCallId(): string {
  return `call_${Date.now().toString(36)}_${++count}`
}

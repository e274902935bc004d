import { isDeepStrictEqual } from 'node:util'
import { textOf } from '../../../models/request/messageContent'
import { nearestToolName } from '../../../models/request/ToolNames'
import type { ChatResult, LLMMessage, ToolCall } from '../../../models/request/types'
import { writtenCalls } from '../../answers/writtenCalls'

interface EffectiveAnswer {
  /** The answer without calls that were written as text. */
  text: string
  calls: ToolCall[]
  /** Whether the text ends in an incomplete call. */
  hasBrokenCall: boolean
  /** Whether the text ended in calls that are not run, because the model has made regular calls before. */
  hasUnrunCalls?: true
}

/**
 * Returns the calls of an answer. Some models don't support tool calls and write them as text at the end. If a model
 * has made regular calls in this conversation, such text isn't run; it is removed if it is in a model's own markup.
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
  const isRun = toolCalls.length === 0 && (hasToolsInText || !conversation.some(hasCalled))
  const found = writtenCalls(text, hasToolsInText)
  const written = text.slice(found?.start).trimStart()
  if (!found || isQuoted(written, conversation) || (!isRun && !/^[<|｜]/.test(written))) return plain
  const names = found.calls.map(({ name }) => nearestToolName(name, offeredNames))
  const hasBrokenCall = found.calls.length === 0
  const isOffered = hasBrokenCall
    ? offeredNames.some((name) => normalizeName(written).includes(normalizeName(name)))
    : names.every((name) => offeredNames.includes(name))
  if (!isOffered) return plain
  const answer = text.slice(0, found.start).trimEnd()
  if (!isRun) return { ...plain, text: answer, hasUnrunCalls: true }
  const calls = found.calls.map(({ args }, at): ToolCall => {
    const call = { name: names[at] ?? '', arguments: JSON.stringify(args) }
    return { id: nextToolCallId(), type: 'function', function: call, isWritten: true }
  })
  return { text: answer, calls, hasBrokenCall }
}

const normalizeName = (text: string) => text.toLowerCase().replaceAll('_', '-')

const isSame = (one: ToolCall, other: ToolCall | undefined) =>
  isDeepStrictEqual(one.function, other?.function)

const hasCalled = ({ tool_calls: calls = [] }: LLMMessage) => calls.some(({ isWritten }) => !isWritten)

/** Whether the text appears in a file, page or message that the model was shown. */
function isQuoted(text: string, conversation: LLMMessage[]): boolean {
  const quote = withoutEscapes(text)
  return conversation.some(
    (message) => message.role !== 'assistant' && withoutEscapes(textOf(message)).includes(quote),
  )
}

/** Removes whitespace, quotes and escapes, which differ in tool results because these are JSON. */
const withoutEscapes = (text: string) => text.replace(/\\+[nrt]|[\s\\"`]/g, '')

let count = 0

/** Returns an id that is unique even after a restart. */
function nextToolCallId(): string {
  return `call_${Date.now().toString(36)}_${++count}`
}

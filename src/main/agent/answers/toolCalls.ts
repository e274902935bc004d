import { isRecord } from '../../../shared/record'
import { type ParsedToolCall, callsOf, isEnvelope } from './callShapes'
import { endOfJson } from '../../../shared/text/endOfJson'
import { smartJsonParse } from './json'
import { stripFabricatedScaffold } from './scaffold'
import { markupCallsAtEnd } from './markupCallsAtEnd'
import { stripToolMarkup } from './stripToolMarkup'

export type { ParsedToolCall } from './callShapes'

/** The tool calls that a model wrote into its answer. */
export function parseJsonToolCallsFromContent(text: string): ParsedToolCall[] {
  return findCallBlocks(text).flatMap((block) => block.calls)
}

/** Whether an answer ends in a call that can't be read, as a rule because it was cut off. */
export function endsInBrokenCall(text: string): boolean {
  if (markupCallsAtEnd(text) === 'broken') return true
  const starts =
    /\{\s*"(?:tool_calls?|_calls?|function_call|(?:tool|name)"\s*:\s*"[^"]*"\s*,\s*"(?:parameters|arguments|args))"\s*:/g
  for (let start = starts.exec(text); start; start = starts.exec(text)) {
    const end = endOfJson(text, start.index)
    if (end < 0) return true
    starts.lastIndex = end
  }
  return false
}

/** An answer without the calls in it, and without what belongs to their notation. */
export function stripResolvedToolCallBlocks(text: string): string {
  const repaired = repairMangledToolCallEnvelope(text)
  let rest = ''
  let position = 0
  for (const { start, end } of findCallBlocks(repaired)) {
    rest += repaired.slice(position, start)
    position = end
  }
  rest += repaired.slice(position)
  return stripFabricatedScaffold(stripToolMarkup(rest))
    .replace(/```json\s*```/gi, '')
    .replace(/\n[^\S\n]*\n\s*\n/g, '\n\n')
    .trim()
}

/** Some models lose the first half of the key: `{"_calls":` is `{"tool_calls":`. */
export function repairMangledToolCallEnvelope(text: string): string {
  return text.replace(/\{\s*"_(calls?)"\s*:/g, '{"tool_$1":')
}

/** A stretch of an answer that holds tool calls. */
interface CallBlock {
  start: number
  end: number
  calls: ParsedToolCall[]
  /** Set off as a call by a fence, a leading "调用" or its envelope, not only by its shape. */
  marked: boolean
}

/** With so many brackets left open, the rest of a text is no JSON. */
const MAX_UNCLOSED = 50

/** Blocks follow each other: what stands inside a fence or a string begins none of its own. */
function findCallBlocks(answer: string): CallBlock[] {
  const markup = markupCallsAtEnd(answer)
  const atEnd = markup && markup !== 'broken' ? [{ ...markup, end: answer.length, marked: true }] : []
  const text = answer.slice(0, atEnd[0]?.start)
  const starts = /```[\w+-]*|^[^\S\n]*\[?\s*调用\s+([\w:.-]+)\s*\]?\s*[:：]\s*(?=\{)|[{[]/gm
  const blocks: CallBlock[] = []
  let unclosed = 0
  for (let found = starts.exec(text); found && unclosed < MAX_UNCLOSED; found = starts.exec(text)) {
    const block = found[0].startsWith('```')
      ? readFence(text, found.index, starts.lastIndex)
      : found[1]
        ? readNamedCall(text, found.index, starts.lastIndex, found[1])
        : readValue(text, found.index)
    if (block) starts.lastIndex = block.end
    else unclosed += 1
    if (block && block.calls.length > 0) blocks.push(block)
  }
  blocks.push(...atEnd)
  const marked = blocks.filter((block) => block.marked)
  return marked.length > 0 ? marked : blocks
}

function readFence(text: string, start: number, contentStart: number): CallBlock | undefined {
  const calls: ParsedToolCall[] = []
  let end = contentStart
  for (;;) {
    const valueStart = end + text.slice(end, end + 200).search(/\S|$/)
    const value = /[{[]/.test(text[valueStart] ?? '') ? readValue(text, valueStart) : undefined
    if (!value) break
    calls.push(...value.calls)
    end = value.end
  }
  const close = text.indexOf('```', end)
  if (close < 0 && calls.length === 0) return undefined
  return { start, end: close < 0 ? end : close + 3, calls, marked: true }
}

function readNamedCall(text: string, start: number, valueStart: number, name: string): CallBlock | undefined {
  const end = endOfJson(text, valueStart)
  if (end < 0) return undefined
  const args = parsed(text.slice(valueStart, end))
  return { start, end, calls: isRecord(args) ? [{ name, args }] : [], marked: true }
}

function readValue(text: string, start: number): CallBlock | undefined {
  const end = endOfJson(text, start)
  if (end < 0) return undefined
  const value = parsed(text.slice(start, end))
  return { start, end, calls: callsOf(value), marked: isEnvelope(value) }
}

function parsed(text: string): unknown {
  const answer = smartJsonParse(text)
  return answer.success ? answer.data : undefined
}

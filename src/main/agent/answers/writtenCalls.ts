import { endOfJson } from '../../../shared/text/endOfJson'
import { splitFences, type TextPart } from '../../../shared/text/splitFences'
import { callsOf, envelopeKeys, type ParsedToolCall, type WrittenCalls } from './callShapes'
import { smartJsonParse } from './json'
import { markupCallsAtEnd } from './markupCallsAtEnd'
import { onlyWrappers, openWrapper, startOfWrappers } from './markupTags'

/**
 * Returns the tool calls that a model wrote as text at the end of its answer. Calls that are followed by other text, or
 * inside a code block, are only quoted and ignored. `callsInFences` is for models that were told to write their calls
 * as fenced `{"tool_calls": […]}`.
 */
export function writtenCalls(text: string, callsInFences = false): WrittenCalls | undefined {
  return callsInFences ? fencedCalls(text) : (markupCallsAtEnd(text) ?? unfencedCalls(text))
}

const keys = envelopeKeys.join('|')
const envelope = new RegExp(String.raw`^\s*\{\s*["']?(?:${keys})["']?\s*:`)

const isCallBlock = (part: TextPart) =>
  part.kind === 'code' && /^(?:json)?$/i.test(part.language) && envelope.test(part.code)

function fencedCalls(text: string): WrittenCalls | undefined {
  let start = text.length
  const calls: ParsedToolCall[] = []
  for (const part of splitFences(text).toReversed()) {
    if (part.kind === 'text' ? part.text.trim() : !isCallBlock(part)) break
    start -= part.text.length
    if (part.kind === 'text') continue
    const found = jsonCalls(part.code, 0)
    if (!found) break
    if (found.calls.length === 0) return { start, calls: [] }
    calls.unshift(...found.calls)
  }
  return calls.length > 0 ? { start, calls } : undefined
}

function unfencedCalls(text: string): WrittenCalls | undefined {
  const last = splitFences(text).at(-1)
  return last?.kind === 'text' ? jsonCalls(text, text.length - last.text.length) : undefined
}

/** Matches before a JSON value that begins a line or follows a wrapper tag. */
const beforeJson = new RegExp(String.raw`(?:^|(?<=${openWrapper}))[^\S\n]*(?=[[{])`, 'gim')
const callHead = new RegExp(
  String.raw`\{\s*"(?:(?:${keys})|(?:tool|name)"\s*:\s*"[^"]*"\s*,\s*"(?:parameters|arguments|args))"\s*:`,
  'y',
)
/** After this many unclosed brackets, the search for JSON stops, which keeps it fast. */
const MAX_UNCLOSED = 50

/** Returns the calls in the JSON values at the end of a text. */
function jsonCalls(text: string, from: number): WrittenCalls | undefined {
  let found: WrittenCalls | undefined
  let end = from
  let unclosed = 0
  beforeJson.lastIndex = from
  for (let line = beforeJson.exec(text); line && unclosed < MAX_UNCLOSED; line = beforeJson.exec(text)) {
    const start = line.index + line[0].length
    const isContinued = found && onlyWrappers.test(text.slice(end, start))
    const head = startOfWrappers(text, line.index)
    // An indented value is an example in a list, or a code block.
    const isExample = line[0].length > 1 && !isContinued && head === line.index
    const first = found && isContinued ? found : { start: head, calls: [] }
    const valueEnd = endOfJson(text, start)
    if (valueEnd < 0 && !isExample && beginsCall(text, start)) return { ...first, calls: [] }
    if (valueEnd < 0) unclosed++
    const calls = valueEnd < 0 || isExample ? [] : callsIn(text.slice(start, valueEnd))
    found = calls.length > 0 ? { ...first, calls: [...first.calls, ...calls] } : undefined
    beforeJson.lastIndex = end = Math.max(start + 1, valueEnd)
  }
  return found && onlyWrappers.test(text.slice(end)) ? found : undefined
}

function callsIn(json: string): ParsedToolCall[] {
  const value = smartJsonParse(json)
  return value.success ? callsOf(value.data) : []
}

function beginsCall(text: string, start: number): boolean {
  callHead.lastIndex = start
  return callHead.test(text)
}

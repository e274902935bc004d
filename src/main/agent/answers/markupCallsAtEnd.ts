import { isRecord } from '../../../shared/record'
import type { ParsedToolCall } from './callShapes'
import { endOfJson } from '../../../shared/text/endOfJson'
import { smartJsonParse } from './json'
import { closeTag, openTag, parameterEnd } from './markupTags'

const named = String.raw`(?:\s+name)?\s*=\s*["']?([\w.:/-]+)["']?[^<>]*>`
const callStart = new RegExp(`(?<!\`)${openTag}(?:invoke|function)${named}`, 'gi')
const callEnd = new RegExp(String.raw`\s*${closeTag}(?:invoke|function)\s*>`, 'iy')
const parameterStart = new RegExp(String.raw`\s*${openTag}parameter${named}`, 'iy')
const valueEnd = new RegExp(parameterEnd, 'gi')
const wrapper = String.raw`(?:${openTag}|${closeTag})(?:tool_calls?|function_calls?|calls)\s*>`
const onlyWrappers = new RegExp(String.raw`^(?:\s|${wrapper})*$`, 'i')
const wrappersBefore = new RegExp(String.raw`(?:${wrapper}\s*)+$`, 'i')

interface MarkupCalls {
  start: number
  calls: ParsedToolCall[]
}

/** The calls in markup that an answer ends with; "broken" when the last one can't be read. Elsewhere such markup is quoted. */
export function markupCallsAtEnd(text: string): MarkupCalls | 'broken' | undefined {
  let found: MarkupCalls | undefined
  let end = 0
  callStart.lastIndex = 0
  for (let tag = callStart.exec(text); tag; tag = callStart.exec(text)) {
    const body = readBody(text, callStart.lastIndex)
    if (body === 'broken') return body
    if (!body) continue
    const goesOn = found && onlyWrappers.test(text.slice(end, tag.index))
    if (!found || !goesOn) found = { start: tag.index, calls: [] }
    found.calls.push({ name: tag[1] ?? '', args: body.args })
    callStart.lastIndex = end = body.end
  }
  if (!found || !onlyWrappers.test(text.slice(end))) return undefined
  const before = wrappersBefore.exec(text.slice(0, found.start))
  return { ...found, start: before?.index ?? found.start }
}

/** What stands between the tags of a call: parameters, or JSON; "broken" when that never ends, nothing when it is neither. */
function readBody(
  text: string,
  start: number,
): { args: Record<string, unknown>; end: number } | 'broken' | undefined {
  const args: Record<string, unknown> = {}
  let at = start
  for (let tag = matchAt(parameterStart, text, at); tag; tag = matchAt(parameterStart, text, at)) {
    const valueStart = at + tag[0].length
    const end = matchAt(valueEnd, text, valueStart)
    if (!end) return 'broken'
    // Some models put each value on lines of its own.
    args[tag[1] ?? ''] = text.slice(valueStart, end.index).replace(/^\r?\n([^]*)\r?\n$/, '$1')
    at = end.index + end[0].length
  }
  const jsonStart = at + text.slice(at, at + 80).search(/\S|$/)
  if (text[jsonStart] === '{') {
    const jsonEnd = endOfJson(text, jsonStart)
    if (jsonEnd < 0) return 'broken'
    const raw = text.slice(jsonStart, jsonEnd)
    const read = smartJsonParse(raw)
    Object.assign(args, read.success && isRecord(read.data) ? read.data : { raw }) // the tool says what is wrong
    at = jsonEnd
  }
  if (text.slice(at).trim() === '') return 'broken'
  const end = matchAt(callEnd, text, at)
  return end ? { args, end: at + end[0].length } : undefined
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

import { isRecord } from '../../../shared/record'
import type { WrittenCalls } from './callShapes'
import { endOfJson } from '../../../shared/text/endOfJson'
import { splitFences } from '../../../shared/text/splitFences'
import { smartJsonParse } from './json'
import { closeTag, onlyWrappers, openTag, parameterEnd, withWrappers } from './markupTags'

const named = String.raw`(?:\s+name)?\s*=\s*["']?([\w.:/-]+)["']?[^<>]*>`
const callStart = new RegExp(`(?<!\`)${openTag}(?:invoke|function)${named}`, 'gi')
const callEnd = new RegExp(String.raw`\s*${closeTag}(?:invoke|function)\s*>`, 'iy')
const parameterStart = new RegExp(String.raw`\s*${openTag}parameter${named}`, 'iy')
const valueEnd = new RegExp(parameterEnd, 'gi')

/** The calls in markup that a text ends with. Elsewhere, and in a block of code, such markup is quoted. */
export function markupCallsAtEnd(text: string): WrittenCalls | undefined {
  const code = codeIn(text)
  let found: WrittenCalls | undefined
  let end = 0
  callStart.lastIndex = 0
  for (let tag = callStart.exec(text); tag; tag = callStart.exec(text)) {
    const start = tag.index
    const goesOn = found && onlyWrappers.test(text.slice(end, start))
    if (!goesOn && code.some((block) => block.start < start && start < block.end)) continue
    const body = readBody(text, callStart.lastIndex)
    if (body === 'broken') return { start: withWrappers(text, found?.start ?? start), calls: [] }
    if (!body) continue
    if (!found || !goesOn) found = { start, calls: [] }
    found.calls.push({ name: tag[1] ?? '', args: body.args })
    callStart.lastIndex = end = body.end
  }
  if (!found || !onlyWrappers.test(text.slice(end))) return undefined
  return { ...found, start: withWrappers(text, found.start) }
}

function codeIn(text: string): { start: number; end: number }[] {
  let end = 0
  return splitFences(text).flatMap(({ kind, text: { length } }) => {
    const start = end
    end += length
    return kind === 'code' ? { start, end } : []
  })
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

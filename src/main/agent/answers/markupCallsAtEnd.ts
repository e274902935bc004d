import { isRecord } from '../../../shared/record'
import type { WrittenCalls } from './callShapes'
import { endOfJson } from '../../../shared/text/endOfJson'
import { splitFences } from '../../../shared/text/splitFences'
import { smartJsonParse } from './json'
import { closeTag, onlyWrappers, openTag, parameterEnd, startOfWrappers } from './markupTags'

const nameAttribute = String.raw`(?:\s+name)?\s*=\s*["']?([\w.:/-]+)["']?[^<>]*>`
const callStart = new RegExp(`(?<!\`)${openTag}(?:invoke|function)${nameAttribute}`, 'gi')
const callEnd = new RegExp(String.raw`\s*${closeTag}(?:invoke|function)\s*>`, 'iy')
const parameterStart = new RegExp(String.raw`\s*${openTag}parameter${nameAttribute}`, 'iy')
const valueEnd = new RegExp(parameterEnd, 'gi')

/**
 * Returns the calls that are written as markup at the end of a text. Markup that is followed by other text, or inside a
 * code block, is only quoted and ignored.
 */
export function markupCallsAtEnd(text: string): WrittenCalls | undefined {
  const code = codeIn(text)
  let found: WrittenCalls | undefined
  let end = 0
  callStart.lastIndex = 0
  for (let tag = callStart.exec(text); tag; tag = callStart.exec(text)) {
    const start = tag.index
    const isContinued = found && onlyWrappers.test(text.slice(end, start))
    if (!isContinued && code.some((block) => block.start < start && start < block.end)) continue
    const body = readBody(text, callStart.lastIndex)
    if (body === 'broken') return { start: startOfWrappers(text, found?.start ?? start), calls: [] }
    if (!body) continue
    if (!found || !isContinued) found = { start, calls: [] }
    found.calls.push({ name: tag[1] ?? '', args: body.args })
    callStart.lastIndex = end = body.end
  }
  if (!found || !onlyWrappers.test(text.slice(end))) return undefined
  return { ...found, start: startOfWrappers(text, found.start) }
}

function codeIn(text: string): { start: number; end: number }[] {
  let end = 0
  return splitFences(text).flatMap(({ kind, text: { length } }) => {
    const start = end
    end += length
    return kind === 'code' ? { start, end } : []
  })
}

/**
 * Reads the parameters or the JSON between the tags of a call. Returns 'broken' if they are cut off, and undefined if
 * there are neither.
 */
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
    // Some models put line breaks around each value.
    args[tag[1] ?? ''] = text.slice(valueStart, end.index).replace(/^\r?\n([^]*)\r?\n$/, '$1')
    at = end.index + end[0].length
  }
  const jsonStart = at + text.slice(at, at + 80).search(/\S|$/)
  if (text[jsonStart] === '{') {
    const jsonEnd = endOfJson(text, jsonStart)
    if (jsonEnd < 0) return 'broken'
    const raw = text.slice(jsonStart, jsonEnd)
    const read = smartJsonParse(raw)
    Object.assign(args, read.success && isRecord(read.data) ? read.data : { raw }) // the tool then reports the invalid JSON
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

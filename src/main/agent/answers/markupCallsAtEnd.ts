/*
 * Scans a text for openings of calls in three notations and hands each to the reader that fits:
 * tags with parameters, pairs of key and value, or JSON after tokens. A reader answers with the
 * arguments and the index where the call ends, and the scan goes on from there. Calls with only
 * wrappers between them form one group, which counts only if nothing but wrappers follows it. The
 * patterns with a g or y flag are shared and keep their position, so lastIndex has to be set
 * before a new use.
 */
import { isRecord } from '../../../shared/record'
import type { WrittenCalls } from './callShapes'
import { endOfJson } from '../../../shared/text/endOfJson'
import { splitFences } from '../../../shared/text/splitFences'
import { smartJsonParse } from './json'
import {
  callOfPairs,
  closeTag,
  onlyWrappers,
  openTag,
  parameterEnd,
  startOfWrappers,
  tokensBeforeJson,
} from './markupTags'

/**
 * Fits both name="x" string="true" and the short =x, and captures x.
 */
const nameAttribute = String.raw`(?:\s+name)?\s*=\s*["']?([\w.:/-]+)["']?[^<>]*>`
/**
 * The check for a backtick skips a call quoted as inline code.
 */
const callStart = new RegExp(
  `(?<!\`)(?:${openTag}(?:invoke|function)${nameAttribute}|${callOfPairs}|${tokensBeforeJson})`,
  'gi',
)
/**
 * Sticky, so it matches only at the given index; valueEnd and pairEnd search ahead instead.
 */
const callEnd = new RegExp(String.raw`\s*${closeTag}(?:invoke|function)\s*>`, 'iy')
const parameterStart = new RegExp(String.raw`\s*${openTag}parameter${nameAttribute}`, 'iy')
const valueEnd = new RegExp(parameterEnd, 'gi')
const pairStart = /\s*<arg_key>([^<]*)<\/arg_key>\s*<arg_value>/iy
const pairEnd = /<\/arg_value>(?=\s*(?:<arg_key>|<\/tool_call>))/gi
const endOfPairs = /\s*<\/tool_call>/iy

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
    // Right behind a call this check is skipped, as a fence inside that call's value may make what
    // follows look like code.
    if (!isContinued && code.some((block) => block.start < start && start < block.end)) continue
    // The groups come in the order of the alternatives in callStart; one more capturing group in
    // those patterns would shift the names.
    const [, inTag, beforePairs, afterToken, afterRecipient] = tag
    const readArguments = inTag ? readBody : beforePairs ? readPairs : readJson
    const body = readArguments(text, callStart.lastIndex)
    if (body === 'broken') return { start: startOfWrappers(text, found?.start ?? start), calls: [] }
    if (!body) continue
    // Other text in between means that the earlier calls were only quoted, so the list starts
    // anew.
    if (!found || !isContinued) found = { start, calls: [] }
    found.calls.push({ name: inTag ?? beforePairs ?? afterToken ?? afterRecipient ?? '', args: body.args })
    // Goes on behind the call, so markup inside its values starts no call of its own.
    callStart.lastIndex = end = body.end
  }
  if (!found || !onlyWrappers.test(text.slice(end))) return undefined
  return { ...found, start: startOfWrappers(text, found.start) }
}

function codeIn(text: string): { start: number; end: number }[] {
  let end = 0
  return splitFences(text).flatMap(({ kind, text: { length } }) => {
    const start = end
    // The offsets hold only as long as the pieces add up to the whole text.
    end += length
    return kind === 'code' ? { start, end } : []
  })
}

/** The arguments of a call, 'broken' if they are cut off, or undefined if the text is no call. */
type Body = { args: Record<string, unknown>; end: number } | 'broken' | undefined

/** Reads the parameters or the JSON between the tags of a call. */
function readBody(text: string, start: number): Body {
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
  const json = readJson(text, at)
  if (json === 'broken') return 'broken'
  if (json) at = json.end
  // At the end of the text the closing tag is still to come; if other text stands there instead,
  // this is no call.
  if (text.slice(at).trim() === '') return 'broken'
  const end = matchAt(callEnd, text, at)
  return end ? { args: { ...args, ...json?.args }, end: at + end[0].length } : undefined
}

function readPairs(text: string, start: number): Body {
  const args: Record<string, unknown> = {}
  let at = start
  for (let key = matchAt(pairStart, text, at); key; key = matchAt(pairStart, text, at)) {
    const valueStart = at + key[0].length
    const end = matchAt(pairEnd, text, valueStart)
    if (!end) return 'broken'
    args[key[1]?.trim() ?? ''] = text.slice(valueStart, end.index)
    at = end.index + end[0].length
  }
  const end = matchAt(endOfPairs, text, at)
  return end ? { args, end: at + end[0].length } : undefined
}

function readJson(text: string, start: number): Body {
  // Skips whitespace within 80 characters; behind more of it no JSON is found, which keeps each
  // try short.
  const jsonStart = start + text.slice(start, start + 80).search(/\S|$/)
  if (text[jsonStart] !== '{') return undefined
  const end = endOfJson(text, jsonStart)
  if (end < 0) return 'broken'
  const raw = text.slice(jsonStart, end)
  const read = smartJsonParse(raw)
  return { args: read.success && isRecord(read.data) ? read.data : { raw }, end } // the tool then reports the invalid JSON
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at
  return pattern.exec(text)
}

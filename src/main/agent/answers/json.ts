import { messageOf } from '../../../shared/result'
import { parseTolerantJson } from '../../base/text/tolerantJson'

type ParseResult = { success: true; data: unknown } | { success: false; error: string }

/**
 * Parses the JSON in a model's answer. Tolerates surrounding prose, code fences and the syntax errors that models
 * usually make. Valid JSON is parsed as a whole, even if its strings contain fences.
 */
export function smartJsonParse(text: string): ParseResult {
  const trimmed = text.replace(/^\uFEFF/, '').trim()
  let reason = ''
  for (const candidate of candidates(trimmed))
    for (const parse of [JSON.parse, parseTolerantJson])
      try {
        return { success: true, data: parse(candidate) as unknown }
      } catch (error) {
        reason = messageOf(error)
      }
  return { success: false, error: `JSON 解析失败: ${reason}\n原始内容: ${text.slice(0, 500)}` }
}

function* candidates(text: string): Generator<string> {
  yield text
  const [open, close] = text.startsWith('[') ? ['[', ']'] : ['{', '}']
  // In text that starts with JSON, a fence can only be part of a string.
  const fenced = text.startsWith(open) ? undefined : /```[\w-]*\s*([^]*?)```/.exec(text)?.[1]
  if (fenced) yield fenced.trim()
  const first = text.indexOf(open)
  const last = text.lastIndexOf(close)
  if (first >= 0 && first < last) yield text.slice(first, last + 1)
}

import { messageOf } from '../../../shared/result'
import { parseTolerantJson } from '../../base/text/tolerantJson'

type JsonAnswer = { success: true; data: unknown } | { success: false; error: string }

/**
 * Reads the JSON of a model's answer, also with prose or a code fence around it and with the slips
 * that models make. A text that is JSON as it stands is taken whole, whatever its strings hold.
 */
export function smartJsonParse(text: string): JsonAnswer {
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
  // A fence inside a value belongs to one of its strings.
  const fenced = text.startsWith(open) ? undefined : /```[\w-]*\s*([^]*?)```/.exec(text)?.[1]
  if (fenced) yield fenced.trim()
  const first = text.indexOf(open)
  const last = text.lastIndexOf(close)
  if (first >= 0 && first < last) yield text.slice(first, last + 1)
}

import { messageOf } from '../../../shared/result'
import { parseTolerantJson } from './tolerantJson'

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

/** Where the object or list that begins at `start` ends (behind its last bracket); -1 when it doesn't. */
export function endOfJson(text: string, start: number): number {
  const marks = /["{}[\]]/g
  marks.lastIndex = start
  let depth = 0
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    if (mark[0] === '"') {
      const end = endOfString(text, mark.index)
      if (end < 0) return -1
      marks.lastIndex = end
      continue
    }
    depth += mark[0] === '{' || mark[0] === '[' ? 1 : -1
    if (depth === 0) return marks.lastIndex
  }
  return -1
}

function endOfString(text: string, start: number): number {
  const marks = /["\\]/g
  marks.lastIndex = start + 1
  for (let mark = marks.exec(text); mark; mark = marks.exec(text)) {
    if (mark[0] === '"') return marks.lastIndex
    marks.lastIndex += 1
  }
  return -1
}

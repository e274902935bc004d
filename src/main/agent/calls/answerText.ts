import type { ToolResult } from '../../tools/registry/types'

/** The model reads no more of a result at once. */
const longestAnswer = 30_000
const keptStart = 3000
const keptEnd = 7000

/** What the model reads of a result; the preview of a document is for the page. */
export function answerText(result: ToolResult): string {
  if (typeof result === 'string') return withoutEnd(result)
  const { htmlContent: _, ...told } = result
  const text = JSON.stringify(told, null, 2)
  if (text.length <= longestAnswer || !('exitCode' in told)) return withoutEnd(text)
  const shorter = Object.entries(told).map(([name, value]) => [name, withoutMiddle(value)])
  return withoutEnd(JSON.stringify(Object.fromEntries(shorter), null, 2))
}

function withoutEnd(text: string): string {
  return text.length > longestAnswer ? `${text.slice(0, longestAnswer)}\n…（内容过长，已截断）` : text
}

/** A command says at the end how it went. */
function withoutMiddle(value: unknown): unknown {
  if (typeof value !== 'string' || value.length <= keptStart + keptEnd) return value
  const left = value.length - keptStart - keptEnd
  return `${value.slice(0, keptStart)}\n…（中间省略 ${left} 个字符）…\n${value.slice(-keptEnd)}`
}

import { letterPairs, similarity } from '../../base/text/similarity'

const MAX_SHOWN_LENGTH = 2_000
/** Limits the comparison, so that it stays fast. */
const COMPARED_LINES = 8
const MAX_SEARCHED_LINES = 20_000

/** Returns the lines that are most similar to a fragment that wasn't found, so that the model can copy them. */
export function nearestLines(text: string, fragment: string): string | undefined {
  const lines = text.split('\n')
  const wanted = fragment.trim().split('\n')
  const parts = wanted.slice(0, COMPARED_LINES).map(letterPairs)
  const alike = lines.slice(0, MAX_SEARCHED_LINES).map((line) => {
    const pairs = letterPairs(line)
    return parts.map((part) => similarity(pairs, part))
  })
  let [best, found] = [0.4 * parts.length, -1]
  for (const start of alike.keys()) {
    const score = parts.reduce((sum, _, index) => sum + (alike[start + index]?.[index] ?? 0), 0)
    if (score > best) [best, found] = [score, start]
  }
  if (found < 0) return undefined
  const shown = lines.slice(found, found + wanted.length).join('\n')
  return `最接近的是第 ${found + 1} 行起的内容：\n${shown.slice(0, MAX_SHOWN_LENGTH)}`
}

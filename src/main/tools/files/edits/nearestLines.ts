import { letterPairs, similarity } from '../../../base/text/similarity'

const LONGEST_SHOWN = 2_000
/** What is compared of a fragment, and of a text: nobody waits for the rest. */
const COMPARED_LINES = 8
const LINES_LOOKED_AT = 20_000

/** The lines that are most like a fragment which the text lacks, as they stand there, to copy from. */
export function nearestLines(text: string, fragment: string): string | undefined {
  const lines = text.split('\n')
  const wanted = fragment.trim().split('\n')
  const parts = wanted.slice(0, COMPARED_LINES).map(letterPairs)
  const alike = lines.slice(0, LINES_LOOKED_AT).map((line) => {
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
  return `最接近的是第 ${found + 1} 行起的内容：\n${shown.slice(0, LONGEST_SHOWN)}`
}

/** Of a longer content the model sees only the beginning. */
const MAX_SEEN = 28_000

/** The first line that the model can't see to its end, as the content stands in the JSON it gets. */
export function nextOffset(content: string, start: number, totalLines: number): number | undefined {
  if (content.length * 6 <= MAX_SEEN) return undefined // the longest escape has six characters
  let seen = 0
  for (const [index, line] of content.split('\n').entries()) {
    seen += JSON.stringify(line).length - 2
    if (seen > MAX_SEEN) {
      const next = start + Math.max(1, index)
      return next <= totalLines ? next : undefined
    }
    seen += 2
  }
  return undefined
}

/** Longer content is truncated before it is sent to the model. */
const MAX_VISIBLE_LENGTH = 28_000

/**
 * Returns the first line that the model won't see completely, or undefined if it sees everything. Lengths are
 * measured as in the JSON that is sent.
 */
export function nextOffset(content: string, start: number, totalLines: number): number | undefined {
  if (content.length * 6 <= MAX_VISIBLE_LENGTH) return undefined // an escape sequence has at most six characters
  let seen = 0
  for (const [index, line] of content.split('\n').entries()) {
    seen += JSON.stringify(line).length - 2
    if (seen > MAX_VISIBLE_LENGTH) {
      const next = start + Math.max(1, index)
      return next <= totalLines ? next : undefined
    }
    seen += 2
  }
  return undefined
}

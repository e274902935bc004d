/** Returns the similarity of two texts from 0 to 1, by the pairs of letters that both contain. */
export function similarity(one: Set<string>, other: Set<string>): number {
  let common = 0
  for (const pair of one) if (other.has(pair)) common++
  return common === 0 ? 0 : (2 * common) / (one.size + other.size)
}

export function letterPairs(text: string): Set<string> {
  const letters = text.trim().toLowerCase().slice(0, 300)
  return new Set(
    Array.from({ length: Math.max(0, letters.length - 1) }, (_, at) => letters.slice(at, at + 2)),
  )
}

const reported = new Set<string>()

/** Remembers that the model was told about a failure. Returns false if it already knew, so that it's told only once. */
export function markReported(...place: string[]): boolean {
  const key = place.join('\n')
  if (reported.has(key)) return false
  reported.add(key)
  return true
}

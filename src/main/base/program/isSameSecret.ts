import { timingSafeEqual } from 'node:crypto'

/** Compares secrets in constant time, so that the duration doesn't reveal where they differ. */
export function isSameSecret(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)]
  return a.length === b.length && timingSafeEqual(a, b)
}

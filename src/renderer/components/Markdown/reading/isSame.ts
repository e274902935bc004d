import type { ReadToken } from './GrowingText'

/**
 * Returns whether a part looks the same as before. Parts that are still growing are parsed again each time.
 */
export const isSame = (one: ReadToken, other: ReadToken | undefined): boolean =>
  one === other || (one.type === other?.type && one.raw === other.raw && one.isOpen === other.isOpen)

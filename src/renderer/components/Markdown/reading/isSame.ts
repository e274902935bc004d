import type { ReadToken } from './GrowingText'

/** Whether a part of a text looks as it did: what is still open is read anew each time. */
export const isSame = (one: ReadToken, other: ReadToken | undefined): boolean =>
  one === other || (one.type === other?.type && one.raw === other.raw && one.isOpen === other.isOpen)

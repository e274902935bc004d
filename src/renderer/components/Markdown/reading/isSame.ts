import type { MarkedToken } from 'marked'

/** Whether a part of a text looks as it did: what is still open is read anew each time. */
export const isSame = (one: MarkedToken, other: MarkedToken | undefined): boolean =>
  one === other || (one.type === other?.type && one.raw === other.raw)

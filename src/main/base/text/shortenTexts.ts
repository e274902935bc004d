import { mapTexts } from './mapTexts'

/** Returns a copy in which every text, at any depth, is cut to `limit` characters and marked as cut. */
export const shortenTexts = <Value>(value: Value, limit: number): Value =>
  mapTexts(value, (text) => (text.length > limit ? `${text.slice(0, limit)}...(截断)` : text))

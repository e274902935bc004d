/** Returns a copy in which every text, at any depth, is cut to `limit` characters and marked as cut. */
export function shortenTexts<Value>(value: Value, limit: number): Value {
  if (typeof value === 'string')
    return (value.length > limit ? `${value.slice(0, limit)}...(截断)` : value) as Value
  if (Array.isArray(value)) return value.map((item) => shortenTexts(item, limit)) as Value
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [name, shortenTexts(inner, limit)]),
  ) as Value
}

/**
 * Builds a map from `{ value: 'key key …' }`. A plain object
 * would also find inherited keys such as "constructor".
 */
export function tableOf(groups: Record<string, string>): ReadonlyMap<string, string> {
  return new Map(
    Object.entries(groups).flatMap(([value, keys]) => keys.split(' ').map((key) => [key, value] as const)),
  )
}

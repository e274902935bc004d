/**
 * A table from `{ value: 'key key …' }`. Files may have any name: in a plain object one called "constructor" would be
 * found.
 */
export function tableOf(groups: Record<string, string>): ReadonlyMap<string, string> {
  return new Map(
    Object.entries(groups).flatMap(([value, keys]) => keys.split(' ').map((key) => [key, value] as const)),
  )
}

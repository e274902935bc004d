/** The id of a stored item and the time of its last change. */
export interface Stamp {
  id: string
  changedAt: number
}

/**
 * Compares two stores. Returns which items this store must get from the other and send to it, so that both have
 * the latest versions.
 */
export function compareStores(
  own: Stamp[],
  other: Stamp[],
  deletedThere: string[] = [],
): Record<'toPull' | 'toPush', string[]> {
  const deleted = new Set(deletedThere)
  return {
    toPull: newerIds(other, own).filter((id) => !deleted.has(id)),
    toPush: newerIds(own, other).filter((id) => !deleted.has(id)),
  }
}

/** Returns the items of `here` that the other store lacks or has in an older version. */
function newerIds(here: Stamp[], there: Stamp[]): string[] {
  const times = new Map(there.map(({ id, changedAt }) => [id, changedAt]))
  return here.flatMap(({ id, changedAt }) => (changedAt > (times.get(id) ?? -Infinity) ? id : []))
}

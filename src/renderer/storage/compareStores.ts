/** Of something that is kept in two places: which it is, and when it last changed. */
export interface Stamp {
  id: string
  changedAt: number
}

/** What one store must take from another, give it and drop, so that both hold the newest of everything. */
export function compareStores(
  own: Stamp[],
  other: Stamp[],
  deletedThere: string[] = [],
): Record<'toTake' | 'toGive' | 'toDrop', string[]> {
  const deleted = new Set(deletedThere)
  return {
    toTake: newerIds(other, own).filter((id) => !deleted.has(id)),
    toGive: newerIds(own, other).filter((id) => !deleted.has(id)),
    toDrop: own.flatMap(({ id }) => (deleted.has(id) ? id : [])),
  }
}

/** Those of `here` that the other store lacks or has in an older version. */
function newerIds(here: Stamp[], there: Stamp[]): string[] {
  const times = new Map(there.map(({ id, changedAt }) => [id, changedAt]))
  return here.flatMap(({ id, changedAt }) => (changedAt > (times.get(id) ?? -Infinity) ? id : []))
}

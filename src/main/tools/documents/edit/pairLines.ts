import { letterPairs, similarity } from '../../../base/text/similarity'
import { isTableRow } from './markdownLines'

/**
 * The indexes of an old line and of the new line that replaces it. If one is missing, the line was added or removed.
 */
interface LinePair {
  old?: number
  fresh?: number
}

/** The maximum number of line pairs to compare. Longer lists are paired by position. */
const maxComparisons = 250_000

/** Whether a new line may replace an old one: a table row only replaces a row, even with text after its last bar. */
const canReplace = (old: string, fresh: string) =>
  isTableRow(old) ? /^\s*\|.*\|/.test(fresh) : !isTableRow(fresh)

/** Pairs old and new lines in order: as many as possible, preferring similar ones. */
export function pairLines(old: readonly string[], fresh: readonly string[]): LinePair[] {
  if (old.length * fresh.length > maxComparisons) return pairByPosition(old.length, fresh.length)
  const [oldPairs, freshPairs] = [old.map(letterPairs), fresh.map(letterPairs)]
  const scoreOf = (at: number, newAt: number) =>
    canReplace(old[at]!, fresh[newAt]!) ? 1 + similarity(oldPairs[at]!, freshPairs[newAt]!) : -1
  const best = Array.from({ length: old.length + 1 }, () => new Float64Array(fresh.length + 1))
  for (let at = old.length - 1; at >= 0; at--)
    for (let newAt = fresh.length - 1; newAt >= 0; newAt--)
      best[at]![newAt] = Math.max(
        best[at + 1]![newAt]!,
        best[at]![newAt + 1]!,
        scoreOf(at, newAt) + best[at + 1]![newAt + 1]!,
      )
  const pairs: LinePair[] = []
  for (let at = 0, newAt = 0; at < old.length || newAt < fresh.length;) {
    const score = at < old.length && newAt < fresh.length ? scoreOf(at, newAt) : -1
    if (score > 0 && best[at]![newAt] === score + best[at + 1]![newAt + 1]!)
      pairs.push({ old: at++, fresh: newAt++ })
    else if (newAt === fresh.length || (at < old.length && best[at]![newAt] === best[at + 1]![newAt]))
      pairs.push({ old: at++ })
    else pairs.push({ fresh: newAt++ })
  }
  return pairs
}

const pairByPosition = (old: number, fresh: number): LinePair[] =>
  Array.from({ length: Math.max(old, fresh) }, (_, at) => ({
    ...(at < old && { old: at }),
    ...(at < fresh && { fresh: at }),
  }))

/**
 * How much of a table's width each column gets, of 1. All get the same, unless a text needs more than that:
 * then columns of short texts, such as a row's number, leave it what they don't need.
 * @param needs the width of the longest text in each column, in the same measure as `width`
 */
export function columnShares(needs: number[], width: number): number[] {
  const equal = width / needs.length
  if (needs.every((need) => need <= equal)) return needs.map(() => 1 / needs.length)
  const shares = needs.map(() => 0)
  let left = width
  let columns = needs.length
  for (const column of [...needs.keys()].toSorted((a, b) => needs[a]! - needs[b]!)) {
    shares[column] = Math.min(needs[column]!, left / columns)
    left -= shares[column]!
    columns--
  }
  return shares.map((share) => (share + left / needs.length) / width)
}

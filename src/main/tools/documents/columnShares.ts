/**
 * How much of a table's width each column gets, of 1. All get the same, unless a text needs more than that:
 * then columns of short texts, such as a row's number, leave it what they don't need.
 * @param needs the width of the longest text in each column, in the same measure as `width`
 * @param least what each column gets in any case, so that no number breaks in it
 */
export function columnShares(needs: number[], width: number, least = needs.map(() => 0)): number[] {
  const equal = width / needs.length
  if (needs.every((need) => need <= equal)) return needs.map(() => 1 / needs.length)
  const widthsUpTo = (most: number) =>
    needs.map((need, column) => Math.max(least[column]!, Math.min(need, most)))
  let [low, high] = [0, Math.max(...needs)]
  for (let step = 0; step < 40; step++) {
    const most = (low + high) / 2
    if (sumOf(widthsUpTo(most)) > width) high = most
    else low = most
  }
  const widths = widthsUpTo(low)
  const left = (width - sumOf(widths)) / needs.length
  return widths.map((column) => (column + left) / width)
}

function sumOf(numbers: number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0)
}

/**
 * Returns the share of a table's width that each column gets, as fractions of 1. All columns are equally wide unless
 * a text needs more; then columns with short texts, such as row numbers, give up the width that they don't need.
 * @param neededWidths the width of the longest text in each column, in the same unit as `width`
 * @param minWidths the minimum width of each column, so that no number is broken across lines
 */
export function columnShares(
  neededWidths: number[],
  width: number,
  minWidths = neededWidths.map(() => 0),
): number[] {
  const equal = width / neededWidths.length
  if (neededWidths.every((need) => need <= equal)) return neededWidths.map(() => 1 / neededWidths.length)
  const widthsUpTo = (most: number) =>
    neededWidths.map((need, column) => Math.max(minWidths[column]!, Math.min(need, most)))
  let [low, high] = [0, Math.max(...neededWidths)]
  for (let step = 0; step < 40; step++) {
    const most = (low + high) / 2
    if (sumOf(widthsUpTo(most)) > width) high = most
    else low = most
  }
  const widths = widthsUpTo(low)
  const left = (width - sumOf(widths)) / neededWidths.length
  return widths.map((column) => (column + left) / width)
}

function sumOf(numbers: number[]): number {
  return numbers.reduce((sum, number) => sum + number, 0)
}

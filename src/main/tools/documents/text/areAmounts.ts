/** Whether a column holds amounts, which read best when their digits stand below each other. */
export function areAmounts(cells: string[]): boolean {
  const filled = cells.filter((cell) => cell.trim())
  return filled.length > 0 && filled.every((cell) => /^\s*[-+¥￥$€]*\d[\d,]*(?:\.\d+)?\s*%?\s*$/.test(cell))
}

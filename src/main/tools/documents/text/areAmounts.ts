/** Whether a column holds amounts, which read best when their digits stand below each other. */
export function areAmounts(cells: string[]): boolean {
  const filled = cells.filter((cell) => !/^\s*[-—–/]?\s*$/.test(cell))
  return filled.length > 0 && filled.every((cell) => amount.test(cell))
}

const number = String.raw`[-+−]?[¥￥$€£]?-?\d[\d,]*(?:\.\d+)?`
/** Or from one amount to another. */
const amount = new RegExp(String.raw`^\s*${number}(?:\s*[~～–-]\s*${number})?\s*(?:%|[万亿]?元?)\s*$`)

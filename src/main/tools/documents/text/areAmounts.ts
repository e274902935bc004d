/** Whether a column contains only amounts, which should be aligned right. */
export function areAmounts(cells: string[]): boolean {
  const filled = cells.filter((cell) => !/^\s*[-—–/]?\s*$/.test(cell))
  return filled.length > 0 && filled.every((cell) => amount.test(cell))
}

const number = String.raw`[-+−]?[¥￥$€£]?-?\d[\d,]*(?:\.\d+)?`
/** Matches an amount or a range of amounts. */
const amount = new RegExp(String.raw`^\s*${number}(?:\s*[~～–-]\s*${number})?\s*(?:%|[万亿]?元?)\s*$`)

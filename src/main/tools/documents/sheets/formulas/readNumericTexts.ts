import type { CellRange } from '../address'
import type { Cell } from '../readCell'

/** Numbers as people write them; "007" and long ids are none. */
const amount = /^[-+]?(?:(?:[1-9]\d{0,2}(?:,\d{3})+|0|[1-9]\d{0,14})(?:\.(\d+))?)(%)?$/

/**
 * Makes numbers of the texts that formulas read. Models often write amounts as texts, which a sum passes over.
 * `rows` holds the cells by row, the first row at index 0.
 */
export function readNumericTexts(rows: Cell[][], ranges: CellRange[]): void {
  const seen = new Set<string>()
  for (const { left, top, right, bottom } of ranges) {
    const key = [left, top, right, bottom].join()
    if (seen.has(key)) continue
    seen.add(key)
    for (const row of rows.slice(top - 1, bottom)) row.slice(left - 1, right).forEach(readNumericText)
  }
}

function readNumericText(cell: Cell): void {
  if (typeof cell.value !== 'string') return
  const text = cell.value.trim()
  const match = amount.exec(text)
  if (!match) return
  const [, decimals = '', percent] = match
  const number = Number(text.replace(/[,%]/g, ''))
  cell.value = percent ? Number((number / 100).toPrecision(15)) : number
  cell.numberFormat ??= formatOf(text, decimals.length, Boolean(percent))
}

/** Shows the number as it was written. */
function formatOf(text: string, decimals: number, isPercent: boolean): string | undefined {
  const places = decimals > 0 ? `.${'0'.repeat(decimals)}` : ''
  if (isPercent) return `0${places}%`
  if (text.includes(',')) return `#,##0${places}`
  return places && `0${places}`
}

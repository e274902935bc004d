import { textWidth } from '../text/textWidth'
import { isDateFormat } from './formulas/dateFormat'
import type { Cell } from './readCell'
import { cellRows, type Sheet } from './sheet'

const minWidth = 9
const maxWidth = 42

/**
 * Returns the widths of all columns in characters. Columns without a requested width are as wide as their content.
 */
export function columnWidths(sheet: Sheet): number[] {
  const rows = cellRows(sheet)
  const count = Math.max(sheet.columnWidths.length, ...rows.map((row) => row.length), 0)
  return Array.from({ length: count }, (_, column) => {
    const wanted = sheet.columnWidths[column]
    if (typeof wanted === 'number' && wanted > 0) return Math.min(255, wanted)
    const widths = rows.map((row, index) =>
      isMerged(sheet, index + 1, column + 1) ? 0 : cellWidth(row[column]),
    )
    return Math.min(maxWidth, Math.max(minWidth, ...widths))
  })
}

/** Estimates how many lines a text takes in a column. */
export function countLines(cell: Cell, width: number): number {
  if (typeof cell.value !== 'string') return 1
  return linesOf(cell).reduce((sum, line) => sum + Math.max(1, Math.ceil(line / (width - 1))), 0)
}

/** Returns the width that a cell needs, with some padding. For a formula without a known result it is an estimate. */
function cellWidth(cell: Cell | undefined): number {
  if (!cell) return 0
  const { formula, result, value } = cell
  if (formula !== undefined && (result === undefined || typeof result === 'object'))
    return 15 + widthInDigits(quotedText(cell))
  return (
    Math.max(...linesOf({ ...cell, value: formula === undefined ? value : (result as Cell['value']) })) + 2.5
  )
}

function linesOf(cell: Cell): number[] {
  const { value = '', font, numberFormat = '' } = cell
  const decimals = /\.([0#]+)/.exec(numberFormat)?.[1]?.length ?? 0
  const text =
    typeof value === 'number' && isDateFormat(numberFormat)
      ? ` ${numberFormat.replaceAll('"', '')}`
      : typeof value === 'number' && numberFormat
        ? ` ${value.toLocaleString('en-US', { minimumFractionDigits: Math.min(decimals, 20) })}${quotedText(cell)}`
        : String(value)
  return text.split('\n').map((line) => (widthInDigits(line) * (font?.size ?? 11)) / 11)
}

/** Returns the quoted text in a number format, such as a unit. */
function quotedText({ numberFormat = '' }: Cell): string {
  return Array.from(numberFormat.split(';')[0]!.matchAll(/"([^"]*)"/g), ([, words]) => words).join('')
}

/** Returns the width of a text in digits, the unit of column widths in Excel. */
function widthInDigits(text: string): number {
  return 2.1 * textWidth(text, 1.15 / 2.1)
}

/** Whether a cell belongs to a merged range of several columns. */
export function isMerged({ merges }: Sheet, row: number, column: number): boolean {
  return merges.some(
    ({ left, right, top, bottom }) =>
      right > left && left <= column && column <= right && top <= row && row <= bottom,
  )
}

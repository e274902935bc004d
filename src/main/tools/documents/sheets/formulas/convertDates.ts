import type { Cell } from '../readCell'
import { dateParts, dateValue } from '../../../../base/documents/calculation/dateValues'
import { isDateFormat } from './dateFormat'
import type { SheetReference } from './readFormulas'

/**
 * Matches a formula that reads its cells as texts, or compares them with a pattern or a text that starts with a year.
 * The function TEXT reads dates, too.
 */
const readsTexts =
  /\b(?:LEFT|RIGHT|MID|LEN|FIND|SEARCH|SUBSTITUTE|REPLACE|CONCAT|CONCATENATE|TEXTJOIN|EXACT|DATEVALUE)\(|\*"|^(?!.*\bTEXT\().*"\d{4}[-/年]/

/**
 * Converts texts such as "2026-01-05" to dates that look the same, because texts never meet a condition such as
 * ">="&DATE(2026,1,1). If a formula reads dates as texts, all stay texts.
 */
export function convertDates(
  book: Map<string, Cell[][]>,
  formulas: { cell: Cell; references: SheetReference[] }[],
): void {
  const dates: { cell: Cell; value: number; format: string }[] = []
  const columns = new Map<string, Set<number>>()
  for (const [sheet, rows] of book)
    for (const row of rows)
      for (const [index, cell] of row.entries()) {
        const date = parseDate(cell)
        if (!date) continue
        dates.push({ cell, ...date })
        columns.set(sheet, (columns.get(sheet) ?? new Set()).add(index + 1))
      }
  const readsDates = ({ sheet, left, right }: SheetReference) =>
    [...(columns.get(sheet) ?? [])].some((column) => left <= column && column <= right)
  const areTexts = formulas.some(({ cell, references }) => {
    const isText = readsTexts.test(cell.formula!)
    return references.some((range) => (isText || range.operators.includes('&')) && readsDates(range))
  })
  if (areTexts) return
  for (const { cell, value, format } of dates)
    Object.assign(cell, { value, numberFormat: cell.numberFormat ?? format })
}

/** Returns the number of a date in Excel, and the format that shows it as it was written. */
function parseDate({ value: text, numberFormat }: Cell): { value: number; format: string } | undefined {
  if (typeof text !== 'string' || (numberFormat && !isDateFormat(numberFormat))) return undefined
  const [, year, mark, month = '', day = ''] =
    /^((?:19(?!00)|20)\d\d)([-/])(\d\d?)\2(\d\d?)$/.exec(text.trim()) ?? []
  const value = dateValue(Number(year), Number(month), Number(day))
  const parts = dateParts(value)
  if (parts.month !== Number(month) || parts.day !== Number(day)) return undefined
  return { value, format: `yyyy${mark}${'m'.repeat(month.length)}${mark}${'d'.repeat(day.length)}` }
}

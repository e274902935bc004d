import type { OpenCell, OpenSheet } from '../readWorkbook'
import type { Cell } from './Calculation'

/**
 * Returns the cells of an open workbook in the form that a calculation needs. A formula is only calculated if it has no
 * stored result, as scripts write it, or if `isOutdated` returns true. Stored errors are recalculated as well.
 */
export function cellsByRow(
  sheets: readonly OpenSheet[],
  isOutdated: (sheet: string, cell: OpenCell) => boolean = () => false,
): Map<string, Cell[][]> {
  return new Map(
    sheets.map(({ name, cells }) => {
      const rows: Cell[][] = []
      for (const cell of cells) {
        const { row, column, value, formula, text } = cell
        const isCalculated = value === undefined || isOutdated(name, cell)
        ;(rows[row - 1] ??= [])[column - 1] = isCalculated
          ? { formula: quoteSheets(formula ?? text) }
          : { value }
      }
      return [name, Array.from(rows, (row) => row ?? [])]
    }),
  )
}

/** Adds quotes around sheet names, which Excel omits for simple names, and LibreOffice also for those like 1月. */
const quoteSheets = (formula: string): string =>
  formula.replace(
    /"(?:[^"]|"")*"|'(?:[^']|'')*'|([\p{L}\p{N}_][\p{L}\p{N}_.]*)!/gu,
    (whole, sheet?: string) => (sheet ? `'${sheet}'!` : whole),
  )

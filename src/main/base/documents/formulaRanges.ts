import { colNumToLetter, letterToColNum } from './address'

interface FormulaCell {
  /** Counted from 1. */
  row: number
  column: number
  formula: string
}

/** Cells whose formulas are the same, seen from each cell. */
interface FormulaRange {
  formula: string
  relative: string
  top: number
  bottom: number
  left: number
  right: number
}

/** A longer list is cut, so that it doesn't take more room than the table itself. */
const longestList = 4000

/** Lists the formulas of a sheet, such as "F3:F7 =B3-C3；B10 =SUM(B3:B9)". Like formulas are listed once as a range. */
export function describeFormulas(cells: readonly FormulaCell[]): string {
  const ranges = formulaRanges(cells)
  const texts = ranges.map(({ formula, top, bottom, left, right }) => {
    const first = `${colNumToLetter(left)}${top}`
    const last = `${colNumToLetter(right)}${bottom}`
    return `${first === last ? first : `${first}:${last}`} =${formula.replace(/\s*\n\s*/g, ' ')}`
  })
  let length = 0
  const shown = texts.filter((text) => (length += text.length + 1) <= longestList)
  const left = texts.length - shown.length
  return shown.join('；') + (left > 0 ? `；另有 ${left} 处没有列出` : '')
}

/** Joins cells with like formulas, first down the columns, then columns beside each other. */
function formulaRanges(cells: readonly FormulaCell[]): FormulaRange[] {
  const columns: FormulaRange[] = []
  const lowest = new Map<number, FormulaRange>()
  for (const { row, column, formula } of cells) {
    const relative = relativeFormula(formula, row, column)
    const above = lowest.get(column)
    if (above?.bottom === row - 1 && above.relative === relative) above.bottom = row
    else {
      const range = { formula, relative, top: row, bottom: row, left: column, right: column }
      lowest.set(column, range)
      columns.push(range)
    }
  }
  const ranges: FormulaRange[] = []
  const open = new Map<string, FormulaRange>()
  for (const range of columns) {
    const { relative, top, bottom, left } = range
    const key = `${top} ${bottom} ${relative}`
    const before = open.get(key)
    if (before?.right === left - 1) before.right = left
    else {
      open.set(key, range)
      ranges.push(range)
    }
  }
  return ranges
}

/** Matches a cell address, or a text or quoted sheet name, in which nothing is an address. */
const addressOrText =
  /"(?:[^"]|"")*"|'(?:[^']|'')*'!|(?<![\p{L}\p{N}_.$])(\$?)([A-Z]{1,3})(\$?)(\d{1,7})(?![\p{L}\p{N}_.(!])/gu

/** Replaces the addresses in a formula by their distances from its cell. */
const relativeFormula = (formula: string, row: number, column: number): string =>
  formula.replace(
    addressOrText,
    (whole, isFixedColumn: string, letters: string | undefined, isFixedRow: string, number: string) =>
      letters === undefined
        ? whole
        : `[${isFixedColumn ? letters : letterToColNum(letters) - column},${isFixedRow ? `$${number}` : Number(number) - row}]`,
  )

import type { OpenCell, OpenSheet } from '../../../base/documents/readWorkbook'
import { type CellRange, overlaps, parseRange } from '../../../base/documents/address'
import { Calculation, type Result } from '../../../base/documents/calculation/Calculation'
import { cellsByRow } from '../../../base/documents/calculation/cellsByRow'

interface Area {
  sheet: string
  range: CellRange
}

const reference =
  /(?:(?:'((?:[^']|'')+)'|([\p{L}\p{N}_.]+))!)?(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\p{N}_(!])/giu

/** Matches a formula that also refers to cells indirectly: by a name, a table column or a calculated address. */
const refersIndirectly =
  /[[\]]|\b(?:INDIRECT|OFFSET)\(|(?<![\p{L}\p{N}_.!'])[\p{L}_][\p{L}\p{N}_.]*(?![\p{L}\p{N}_.(!:'])/iu

/**
 * Recalculates the formulas that lie in a changed area or depend on it. Returns their results by sheet and address; a
 * result that can't be calculated is undefined.
 */
export function recalculate(sheets: readonly OpenSheet[], changed: Area): Map<string, Map<string, Result>> {
  const dependent = findDependentCells(sheets, changed)
  const isDependent = (sheet: string, { row, column }: OpenCell) =>
    dependent.overlaps({ sheet, range: { left: column, right: column, top: row, bottom: row } })
  const book = cellsByRow(sheets, isDependent)
  const calculation = new Calculation(book)
  const results = new Map<string, Map<string, Result>>()
  for (const { name: sheet, cells } of sheets)
    for (const cell of cells) {
      if (!isDependent(sheet, cell)) continue
      const { row, column, letters } = cell
      const result = calculation.resultOf(book.get(sheet)![row - 1]![column - 1]!, { sheet, row, column })
      results.set(sheet, (results.get(sheet) ?? new Map<string, Result>()).set(`${letters}${row}`, result))
    }
  return results
}

/** Finds the cells whose formulas lie in a changed area or depend on it directly or indirectly. */
function findDependentCells(sheets: readonly OpenSheet[], changed: Area): CellSet {
  let rest = sheets.flatMap(({ name: sheet, cells }) =>
    cells.flatMap(({ row, column, formula }) => {
      if (!formula) return []
      const range = { left: column, right: column, top: row, bottom: row }
      return [{ sheet, range, reads: areasIn(formula, sheet) }]
    }),
  )
  const found = new CellSet()
  let isComplete = false
  while (!isComplete) {
    const others = rest.filter((formula) => {
      const { reads } = formula
      const isDependent =
        !reads ||
        isOverlapping(formula, changed) ||
        reads.some((read) => isOverlapping(read, changed) || found.overlaps(read))
      if (isDependent) found.add(formula)
      return !isDependent
    })
    isComplete = others.length === rest.length
    // Most formulas refer to cells above them, some to cells below. Both are found quickly if the direction alternates.
    rest = others.toReversed()
  }
  return found
}

const isOverlapping = (a: Area, b: Area) =>
  a.sheet.toLowerCase() === b.sheet.toLowerCase() && overlaps(a.range, b.range)

/** A set of cells that can be searched quickly by area, because a sheet can contain thousands of running totals. */
class CellSet {
  /** The rows of the cells by sheet and column. */
  private readonly rows = new Map<string, Set<number>[]>()

  add({ sheet, range: { left, top } }: Area): void {
    const columns = this.columnsOf(sheet)
    ;(columns[left] ??= new Set()).add(top)
  }

  overlaps({ sheet, range: { left, right, top, bottom } }: Area): boolean {
    const columns = this.columnsOf(sheet).slice(left, right + 1)
    return columns.some((rows) => (top === bottom ? rows.has(top) : hasRowBetween(rows, top, bottom)))
  }

  private columnsOf(sheet: string): Set<number>[] {
    const key = sheet.toLowerCase()
    if (!this.rows.has(key)) this.rows.set(key, [])
    return this.rows.get(key)!
  }
}

function hasRowBetween(rows: Set<number>, top: number, bottom: number): boolean {
  for (const row of rows) if (row >= top && row <= bottom) return true
  return false
}

/** Returns the cell areas that a formula reads, or undefined if it also refers to cells indirectly. */
function areasIn(formula: string, sheet: string): Area[] | undefined {
  const plain = formula.replace(/"(?:[^"]|"")*"/g, '""')
  const areas: Area[] = []
  const rest = plain.replace(reference, (whole, quoted?: string, name?: string, address = '') => {
    const range = parseRange(address as string)
    if (range) areas.push({ sheet: quoted?.replaceAll("''", "'") ?? name ?? sheet, range })
    return range ? '' : whole
  })
  return refersIndirectly.test(rest.replace(/\b(?:TRUE|FALSE)\b/gi, '')) ? undefined : areas
}

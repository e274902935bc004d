import type { OpenCell, OpenSheet } from '../../../base/documents/readWorkbook'
import { type CellRange, overlaps, parseRange } from '../sheets/address'
import type { Cell } from '../sheets/readCell'
import { Calculation } from '../sheets/results/Calculation'

interface Area {
  sheet: string
  range: CellRange
}

const reference =
  /(?:(?:'((?:[^']|'')+)'|([\p{L}\p{N}_.]+))!)?(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\p{N}_(!])/giu

/** Matches a formula that also refers to cells indirectly: by a name, a table column or a calculated address. */
const refersIndirectly =
  /[[\]]|\b(?:INDIRECT|OFFSET)\(|(?<![\p{L}\p{N}_.!'])[\p{L}_][\p{L}\p{N}_.]*(?![\p{L}\p{N}_.(!:'])/iu

export type Result = Cell['result']

/**
 * Recalculates the formulas that lie in a changed area or depend on it. Returns their results by sheet and address; a
 * result that can't be calculated is undefined.
 */
export function recalculate(sheets: readonly OpenSheet[], changed: Area): Map<string, Map<string, Result>> {
  const dependent = dependentCells(sheets, changed)
  const isDependent = (sheet: string, { letters, row }: OpenCell) =>
    dependent.get(sheet)?.has(`${letters}${row}`) === true
  const book = new Map(
    sheets.map(({ name, cells }) => {
      const rows: Cell[][] = []
      for (const cell of cells) {
        const { row, column, value, formula, text } = cell
        // Formulas without stored results, as scripts write them, are calculated too. Stored errors are recalculated
        // as well.
        const isCalculated = value === undefined || isDependent(name, cell)
        const held = isCalculated ? { formula: quoteSheets(formula ?? text) } : { value }
        ;(rows[row - 1] ??= [])[column - 1] = { ...held, isPlain: true }
      }
      return [name, Array.from(rows, (row) => row ?? [])]
    }),
  )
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

/** Adds quotes around sheet names, which Excel omits for simple names. */
const quoteSheets = (formula: string): string =>
  formula.replace(/"(?:[^"]|"")*"|'(?:[^']|'')*'|([\p{L}_][\p{L}\p{N}_.]*)!/gu, (whole, sheet?: string) =>
    sheet ? `'${sheet}'!` : whole,
  )

/**
 * Returns the addresses, by sheet, of the cells whose formulas lie in an area or depend on it directly or indirectly.
 */
function dependentCells(sheets: readonly OpenSheet[], changed: Area): Map<string, Set<string>> {
  const formulas = sheets.flatMap(({ name: sheet, cells }) =>
    cells.flatMap(({ row, column, letters, formula }) => {
      if (!formula) return []
      const range = { left: column, right: column, top: row, bottom: row }
      return [{ sheet, range, address: `${letters}${row}`, reads: areasIn(formula, sheet) }]
    }),
  )
  const found = new Map<string, Set<string>>()
  let areas: Area[] = [changed]
  let rest = formulas
  while (areas.length > 0) {
    const isTouched = ({ sheet, range, reads }: (typeof formulas)[number]) =>
      !reads ||
      (isSameSheet({ sheet, range }, changed) && overlaps(range, changed.range)) ||
      reads.some((read) => areas.some((area) => isSameSheet(read, area) && overlaps(read.range, area.range)))
    const touched = rest.filter(isTouched)
    rest = rest.filter((formula) => !touched.includes(formula))
    for (const { sheet, address } of touched) found.set(sheet, (found.get(sheet) ?? new Set()).add(address))
    areas = touched
  }
  return found
}

const isSameSheet = (a: Area, b: Area) => a.sheet.toLowerCase() === b.sheet.toLowerCase()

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

import { colNumToLetter, isOneCell, overlaps, type CellRange } from '../../../../base/documents/address'
import type { Cell } from '../readCell'
import { readFormula } from './readFormula'
import type { Reference } from './FormulaReader'
import { parseAmount } from './parseAmount'
import { convertAmounts, convertMoney } from './convertAmounts'
import { convertDates } from './convertDates'
import { resultDateFormat } from './dateFormat'
import { resultFormat } from './resultFormat'
import { Calculation } from '../../../../base/documents/calculation/Calculation'
import { cellRows, type Sheet } from '../sheet'
import { roundSummed } from './roundSummed'
import { unifyDecimals } from './unifyDecimals'

/** The cells of each sheet by row, the first row at index 0. */
type Book = Map<string, Cell[][]>

interface FormulaCell {
  sheet: string
  cell: Cell
  place: CellRange
  formulaSource: string
}

export type SheetReference = Reference & { sheet: string }

/**
 * Validates and calculates the formulas of all sheets, and converts the texts that they refer to to numbers. Throws
 * if a formula is invalid. `names` maps the lower-case sheet names to the stored ones.
 * @returns notes for the model, such as texts that look like formulas but aren't valid
 */
export function readFormulas(sheets: Sheet[], names: Map<string, string>): string[] {
  const book: Book = new Map(sheets.map((sheet) => [sheet.name, cellRows(sheet)]))
  const read = new Map<string, SheetReference[]>(sheets.map((sheet) => [sheet.name, []]))
  const formulas: (FormulaCell & { references: SheetReference[] })[] = []
  const formatted = new Set([...book.values()].flat(2).filter((cell) => cell.numberFormat !== undefined))
  const notes: string[] = []
  for (const found of formulaCells(book)) {
    try {
      const references = readCellFormula(found, book, names)
      for (const reference of references) read.get(reference.sheet)!.push(reference)
      formulas.push({ ...found, references })
    } catch (error) {
      const { formulaSource, cell } = found
      const where = nameOf(found)
      const formula = formulaSource.length > 60 ? `${formulaSource.slice(0, 60)}…` : formulaSource
      const problem = (error as Error).message.slice(0, 200)
      if (cell.formula !== undefined)
        throw new Error(`${where} 公式「${formula}」有误：${problem}`, { cause: error })
      notes.push(`${where}「${formula}」不是可用的公式，已按文字写入：${problem}`)
    }
  }
  convertDates(book, formulas)
  for (const sheet of sheets) convertMoney(sheet.rows.flatMap((row) => row.cells))
  for (const [sheet, rows] of book) notes.push(...convertAmounts(sheet, rows, read.get(sheet)!))
  calculate(formulas, book)
  const referencesOf = new Map(formulas.map(({ cell, references }) => [cell, references]))
  for (const { sheet, cell, references } of formulas)
    cell.numberFormat ??=
      resultDateFormat(cell.formula!, sheet, book) ??
      resultFormat(cell.formula!, references, { book, referencesOf })
  const calculated = formulas.map(({ sheet, cell, place, references }) => ({
    sheet,
    column: place.left,
    formula: cell.formula!,
    references,
  }))
  notes.push(...unifyDecimals(book, calculated, formatted))
  const rounded = roundSummed(formulas, book)
  if (rounded.length > 0) calculate(formulas, book)
  const failed = formulas.flatMap((found) => {
    const { result, formula } = found.cell
    return typeof result === 'object'
      ? [`${nameOf(found)} 公式「${formula}」的结果是错误值 ${result.error}`]
      : []
  })
  return [...failed, ...notes, ...rounded]
}

function calculate(formulas: FormulaCell[], book: Book): void {
  const calculation = new Calculation(book)
  for (const { sheet, cell, place } of formulas)
    cell.result = calculation.resultOf(cell, { sheet, row: place.top, column: place.left })
}

function nameOf({ sheet, place }: FormulaCell): string {
  return `工作表「${sheet}」的 ${colNumToLetter(place.left)}${place.top}`
}

function* formulaCells(book: Book): Generator<FormulaCell> {
  for (const [sheet, rows] of book)
    for (const [row, cells] of rows.entries())
      for (const [column, cell] of cells.entries()) {
        const formulaSource = cell.formula ?? formulaText(cell.value)
        const place = { left: column + 1, right: column + 1, top: row + 1, bottom: row + 1 }
        if (formulaSource !== undefined) yield { sheet, cell, place, formulaSource }
      }
}

/**
 * Returns a text that is a formula, because models also write formulas as plain values. Links are excluded, because
 * such a text may come from an untrusted source.
 */
function formulaText(value: Cell['value']): string | undefined {
  const isFormula = typeof value === 'string' && /^=\s*[^=\s]/.test(value) && !/HYPERLINK/i.test(value)
  return isFormula ? value : undefined
}

function readCellFormula(
  { sheet, cell, place, formulaSource }: FormulaCell,
  book: Book,
  names: Map<string, string>,
): SheetReference[] {
  const { text, ranges, isArray } = readFormula(formulaSource, names)
  const references = ranges.map((range) => ({ ...range, sheet: range.sheet ?? sheet }))
  if (references.some((range) => range.sheet === sheet && overlaps(range, place)))
    throw new Error('引用了自身所在的单元格')
  const checksItsValues = /IF|IS|CHOOSE|SWITCH/.test(text)
  if (!checksItsValues) for (const range of references) requireNumber(range, book)
  Object.assign(cell, { formula: text, isArray, value: undefined })
  return references
}

/** Throws if a formula calculates with a text cell. This happens when a model forgets to count the header row. */
function requireNumber(range: SheetReference, book: Book): void {
  if (!isOneCell(range) || !/[-+*/^]/.test(range.operators)) return
  const value = book.get(range.sheet)![range.top - 1]?.[range.left - 1]?.value
  if (typeof value === 'string' && !/^=|^\d{1,4}[-/.:年]\d/.test(value) && !parseAmount({ value }))
    throw new Error(
      `${colNumToLetter(range.left)}${range.top} 是文字「${value.slice(0, 20)}」，不能参与计算（有表头时数据从第 2 行开始）`,
    )
}

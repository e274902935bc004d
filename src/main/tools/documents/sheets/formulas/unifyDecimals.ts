import { colNumToLetter } from '../../../../base/documents/address'
import type { Cell } from '../readCell'
import type { SheetReference } from './readFormulas'
import { decimalsIn, isMoney, withDecimals } from './decimals'

interface Calculated {
  sheet: string
  column: number
  formula: string
  references: SheetReference[]
}

/**
 * Shows all numbers that are added up together with the same number of decimals: two for amounts, unless all are
 * whole numbers. `given` holds the cells whose format the model has set. Those are only changed if the format would
 * hide decimals.
 * @returns notes for the model about changed formats
 */
export function unifyDecimals(
  book: Map<string, Cell[][]>,
  formulas: Calculated[],
  given: Set<Cell>,
): string[] {
  const columns = new ColumnGroups()
  for (const { sheet, column, formula, references } of formulas)
    if (!/[*/^]|PRODUCT|COUNT|LOOKUP|MATCH|INDEX/.test(formula))
      for (const { sheet: other, left, right } of references)
        for (let one = left; one <= Math.min(right, left + 100); one++)
          columns.join(`${sheet}!${column}`, `${other}!${one}`)

  const groups = new Map<string, { cells: Cell[]; place: string; isGiven: boolean }>()
  for (const [sheet, rows] of book)
    for (const row of rows)
      for (const [index, cell] of row.entries()) {
        if (shownNumber(cell) === undefined) continue
        const format = cell.numberFormat && withDecimals(cell.numberFormat, 0).replace('#,##0', '0')
        if (!format && cell.formula === undefined) continue
        const isGiven = given.has(cell)
        const key = JSON.stringify([columns.groupOf(`${sheet}!${index + 1}`), format, isGiven])
        const place = `工作表「${sheet}」${colNumToLetter(index + 1)} 列`
        if (!groups.has(key)) groups.set(key, { cells: [], place, isGiven })
        groups.get(key)!.cells.push(cell)
      }
  return [...groups.values()].flatMap(({ cells, place, isGiven }) => {
    if (!isGiven) {
      fitDecimals(cells)
      return []
    }
    const changed = showHiddenCents(cells)
    return changed
      ? [`${place}的数带小数，格式 ${changed.from} 会少显示，已改为 ${changed.to}；要取整请在公式中用 ROUND`]
      : []
  })
}

function fitDecimals(cells: Cell[]): void {
  const values = cells.map((cell) => Math.abs(shownNumber(cell)!))
  const format = cells[0]!.numberFormat
  if (!format) {
    const needed = Math.max(...values.map((value) => decimalsOf(value)))
    if (needed === 0) return
    const places = needed > 2 && values.every((value) => value <= 1) ? 4 : 2
    const usual = values.some((value) => value >= 1000) ? '#,##0' : '0'
    for (const cell of cells) cell.numberFormat = withDecimals(usual, places)
    return
  }
  const needs = cells.map((cell) => Math.max(decimalsIn(cell.numberFormat!) ?? 0, neededDecimals(cell)))
  const most = needs.reduce((a, b) => Math.max(a, b), 0)
  const isCounted = /%|"/.test(format) && !isMoney(format)
  for (const cell of cells)
    if (decimalsIn(cell.numberFormat!) !== undefined)
      cell.numberFormat = withDecimals(cell.numberFormat!, most === 1 && !isCounted ? 2 : most)
}

/** Changes the cells' format if it hides decimals. Returns the old and the new format then. */
function showHiddenCents(cells: Cell[]): { from: string; to: string } | undefined {
  const format = cells[0]!.numberFormat!
  const decimals = decimalsIn(format)
  const isAmount = isMoney(format) || format.includes(',')
  const isShare = format.includes('%')
  if (decimals === undefined || decimals > 1 || (!isAmount && !isShare)) return undefined
  const needs = cells.map((cell) => (isShare && cell.formula !== undefined ? 0 : neededDecimals(cell)))
  const most = needs.reduce((a, b) => Math.max(a, b), 0)
  if (most <= decimals) return undefined
  const places = isShare ? most : 2
  for (const cell of cells) cell.numberFormat = withDecimals(cell.numberFormat!, places)
  return { from: format, to: withDecimals(format, places) }
}

/** Returns how many decimals a cell needs: up to two for a calculated result, up to four for an entered number. */
function neededDecimals(cell: Cell): number {
  const value = shownNumber(cell)!
  const most = cell.formula === undefined ? 4 : 2
  return Math.min(most, decimalsOf(cell.numberFormat?.includes('%') ? value * 100 : value))
}

function decimalsOf(value: number): number {
  const [, decimals = ''] = Number(value.toPrecision(12)).toFixed(6).split('.')
  return decimals.replace(/0+$/, '').length
}

function shownNumber({ value, formula, result }: Cell): number | undefined {
  const shown = formula === undefined ? value : result
  return typeof shown === 'number' ? shown : undefined
}

/** Groups columns whose numbers are calculated from each other (a union-find structure). */
class ColumnGroups {
  private readonly parents = new Map<string, string>()

  join(one: string, other: string): void {
    const [first, second] = [this.groupOf(one), this.groupOf(other)]
    if (first !== second) this.parents.set(first, second)
  }

  groupOf(column: string): string {
    let group = column
    while (this.parents.has(group)) group = this.parents.get(group)!
    return group
  }
}

import { colNumToLetter } from '../../../../base/documents/address'
import type { Cell } from '../readCell'
import type { Reference } from './FormulaReader'
import { parseAmount, type Amount } from './parseAmount'
import { isMoney } from './decimals'

interface Area {
  column: number
  top: number
  bottom: number
}

/** Converts texts that are amounts of money or percentages to numbers, so that they can be added up. */
export function convertMoney(cells: Cell[]): void {
  for (const cell of cells) {
    const amount = parseAmount(cell)
    if (amount?.isMoney) convertToNumber(cell, amount)
  }
}

/**
 * Converts the texts that formulas refer to to numbers, because models often write amounts as texts, which sums
 * ignore. `rows` holds the cells by row, the first row at index 0.
 * @returns notes for the model, such as mixed currencies in a total
 */
export function convertAmounts(sheet: string, rows: Cell[][], references: Reference[]): string[] {
  const [calculated, others] = [
    references.filter(isCalculatedWith),
    references.filter((read) => !isCalculatedWith(read)),
  ]
  for (const area of columnAreas(rows, others))
    for (const cell of cellsOf(area, rows)) {
      const amount = parseAmount(cell)
      if (amount && !amount.unit) convertToNumber(cell, amount)
    }
  return columnAreas(rows, calculated).flatMap((area) => {
    const cells = cellsOf(area, rows)
    for (const cell of cells) {
      const amount = parseAmount(cell)
      if (amount) convertToNumber(cell, amount)
    }
    unifyFormats(cells)
    const units = [...new Set(cells.flatMap((cell) => cell.unit || []))]
    if (units.length < 2) return []
    const letter = colNumToLetter(area.column)
    return [
      `工作表「${sheet}」的 ${letter}${area.top}:${letter}${area.bottom} 混有不同单位（${units.join('、')}），公式按原数计算，未换算`,
    ]
  })
}

/** Whether a formula calculates with the values of a reference instead of searching in them. */
export function isCalculatedWith({ isSummed, operators }: Reference): boolean {
  return isSummed || /[-+*/^]/.test(operators)
}

/**
 * Returns the referenced cells as areas without overlaps, because running sums refer to the same cells repeatedly.
 */
function columnAreas(rows: Cell[][], references: Reference[]): Area[] {
  const widest = rows.reduce((most, row) => Math.max(most, row.length), 0)
  const byColumn = new Map<number, Area[]>()
  for (const { left, right, top, bottom } of references)
    for (let column = left; column <= Math.min(right, widest); column++) {
      const areas = byColumn.get(column) ?? []
      const last = areas.at(-1)
      if (last?.top === top) last.bottom = Math.max(last.bottom, bottom)
      else areas.push({ column, top, bottom })
      byColumn.set(column, areas)
    }
  return [...byColumn.values()].flatMap(joinAreas)
}

function joinAreas(areas: Area[]): Area[] {
  const joined: Area[] = []
  for (const area of areas.toSorted((a, b) => a.top - b.top)) {
    const last = joined.at(-1)
    if (last && area.top <= last.bottom + 1) last.bottom = Math.max(last.bottom, area.bottom)
    else joined.push({ ...area })
  }
  return joined
}

function cellsOf({ column, top, bottom }: Area, rows: Cell[][]): Cell[] {
  return rows.slice(top - 1, bottom).flatMap((row) => row[column - 1] ?? [])
}

function convertToNumber(cell: Cell, { value, format, unit }: Amount): void {
  cell.value = value
  cell.unit = unit
  cell.numberFormat ??= format
}

/**
 * Gives numbers without a format the currency format of the other cells in the area. Without a currency, they get the
 * same number of decimals, and thousands separators if needed.
 */
function unifyFormats(cells: Cell[]): void {
  const plain = cells.filter((cell) => typeof cell.value === 'number' && cell.numberFormat === undefined)
  const units = new Set(cells.flatMap((cell) => cell.unit || []))
  const priced = cells.find((cell) => cell.unit && isMoney(cell.numberFormat ?? ''))
  if (priced && units.size === 1) {
    for (const cell of plain) cell.numberFormat = priced.numberFormat
    return
  }
  const values = plain.map((cell) => cell.value as number)
  const decimals = values.reduce((most, value) => Math.max(most, decimalsOf(value)), 0)
  const isLarge = values.some((value) => Math.abs(value) >= 1000)
  const areYears = values.every((value) => Number.isInteger(value) && value >= 1900 && value <= 2100)
  if (areYears || (!isLarge && decimals === 0)) return
  const places = '0'.repeat(decimals)
  const format = `${isLarge ? '#,##0' : '0'}${places && `.${places}`}`
  for (const cell of plain) cell.numberFormat = format
}

function decimalsOf(value: number): number {
  return Math.min(4, /\.(\d+)$/.exec(String(value))?.[1]?.length ?? 0)
}

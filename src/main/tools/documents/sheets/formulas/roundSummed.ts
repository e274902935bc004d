import { colNumToLetter } from '../../../../base/documents/address'
import type { Cell } from '../readCell'
import { round } from '../../../../base/documents/calculation/values'
import type { SheetReference } from './readFormulas'
import { decimalsIn } from './decimals'

/** Limits the work for running sums over thousands of rows, which read the same cells repeatedly. */
const maxCellReads = 300_000

/**
 * Rounds the formulas of amounts that are shown with two decimals and added up. Otherwise a total could differ from
 * the sum of the amounts shown above it.
 * @returns notes for the model about the changed formulas
 */
export function roundSummed(
  formulas: { cell: Cell; references: SheetReference[] }[],
  book: Map<string, Cell[][]>,
): string[] {
  let read = 0
  return formulas.flatMap(({ cell, references: [range] }) => {
    const isTotal = /^SUM\([^(),]+\)$/.test(cell.formula!) && decimalsIn(cell.numberFormat ?? '') === 2
    if (!isTotal || !range) return []
    const { sheet, left, right, top, bottom } = range
    read += Math.min(bottom, book.get(sheet)!.length) - top + 1
    if (read > maxCellReads) return []
    const rows = book.get(sheet)!.slice(top - 1, bottom)
    const added = rows.flatMap((row) => row.slice(left - 1, right)).filter(isShownToTheCent)
    const hidden = added.reduce((sum, { result }) => sum + (Number(result) - round(Number(result), 2)), 0)
    if (Math.abs(hidden) < 0.0005) return []
    const unrounded = added.filter(({ result }) => round(Number(result), 2) !== result)
    for (const one of unrounded) one.formula = `ROUND(${one.formula},2)`
    const place = `${colNumToLetter(left)}${top}:${colNumToLetter(right)}${bottom}`
    return [`工作表「${sheet}」${place} 的公式已加上 ROUND(…,2)，使合计等于各行显示的金额之和`]
  })
}

function isShownToTheCent({ formula, isArray, result, numberFormat = '' }: Cell): boolean {
  return (
    formula !== undefined &&
    !isArray &&
    typeof result === 'number' &&
    decimalsIn(numberFormat) === 2 &&
    !numberFormat.includes('%')
  )
}

import { isOneCell, overlaps } from '../../../../base/documents/address'
import type { Cell } from '../readCell'
import { isDateFormat } from './dateFormat'
import { isMoney, withDecimals } from './decimals'
import { isCalculatedWith } from './convertAmounts'
import type { SheetReference } from './readFormulas'

/**
 * Functions whose result has the same unit as their arguments, or that are used in conditions. Other functions and
 * divisions change the unit.
 */
const keepsUnit =
  /^(?:SUM|SUMIFS?|SUMPRODUCT|SUBTOTAL|AVERAGE|AVERAGEIFS?|MAX|MIN|ROUND|ROUNDUP|ROUNDDOWN|ABS|IF|IFERROR|DATE|YEAR|MONTH|EDATE|EOMONTH)$/

/** How many rows and columns of a range are searched for a number format. */
const searchedCells = 5

interface ReadBook {
  book: Map<string, Cell[][]>
  /** The references in the formula of each cell that has one. */
  referencesOf: Map<Cell, SheetReference[]>
}

/** Returns the number format for a formula's result, based on the numbers that it adds up or multiplies. */
export function resultFormat(
  formula: string,
  references: SheetReference[],
  read: ReadBook,
): string | undefined {
  const { book } = read
  const calls = Array.from(formula.matchAll(/([A-Z][A-Z0-9.]*)\(/g), ([, name]) => name!)
  if (isShare(formula, references, read)) return '0.00%'
  if (formula.replace(divisionByConstant, '').includes('/') || !calls.every((name) => keepsUnit.test(name)))
    return undefined
  const calculated = references.filter(isCalculatedWith)
  const summed = calculated.filter((reference) => !reference.isCondition)
  // A SUMIF with two arguments adds up the same cells that it compares.
  const formats = (summed.length > 0 ? summed : calculated).flatMap(
    (reference) => formatOf(reference, book) ?? [],
  )
  const isProduct = /\*|SUMPRODUCT/.test(formula)
  const amounts = formats.filter((one) => !isProduct || !/["%]/.test(one))
  const format = formats.find(isMoney) ?? amounts.find((one) => one.includes(',')) ?? amounts[0]
  return format && withThousands(isProduct && !isMoney(format) ? withDecimals(format, 0) : format)
}

const part = String.raw`(?:SUM\([^()]+\)|[^-+*/^&,()]+)`
const sum = /^(?:(?:SUM|SUBTOTAL)\([^()]+\)|[^-*/^&()]+)$/
const share = new RegExp(String.raw`^(?:${part}/${part}|IFERROR\(${part}/${part},(?:0|"")\))$`)

/** Whether a number is divided by the total of the cells that it belongs to. */
function isShare(formula: string, references: SheetReference[], { book, referencesOf }: ReadBook): boolean {
  const [own, divisor] = references
  if (!own || !divisor || references.length > 2 || !share.test(formula)) return false
  let added = [divisor]
  if (isOneCell(divisor)) {
    const total = book.get(divisor.sheet)![divisor.top - 1]?.[divisor.left - 1]
    added = (sum.test(total?.formula ?? '') && referencesOf.get(total!)) || []
    if (added.length > 0) added = [...added, divisor] // the total is a share of itself, 100%
  }
  return added.some((range) => range.sheet === own.sheet && overlaps(range, own))
}

/** Matches a division by a constant, such as 12 months or 1.13 for tax, which doesn't change the unit. */
const divisionByConstant = /\/(?:\d[\d.]*|\([\d.+]+%?\))(?![\w.%:])/g

/** Adds thousands separators, because a total is larger than the numbers in it. */
function withThousands(format: string): string {
  return format.replace(/^([^#0]*)0(?=[^0]|$)(?!.*%)/, '$1#,##0')
}

function formatOf({ sheet, top, left, bottom, right }: SheetReference, book: Map<string, Cell[][]>) {
  const rows = book.get(sheet)!.slice(top - 1, Math.min(bottom, top - 1 + searchedCells))
  for (const row of rows)
    for (const cell of row.slice(left - 1, Math.min(right, left - 1 + searchedCells)))
      if (cell.numberFormat && !isDateFormat(cell.numberFormat)) return cell.numberFormat
  return undefined
}

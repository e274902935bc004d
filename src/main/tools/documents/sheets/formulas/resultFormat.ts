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

/** Matches the name of a column of shares, such as "完成率", but not a measure such as "汇率". */
const nameOfShares = /(?:占比|百分比|同比|环比|(?<![汇倍频速功效])率|\b(?:share|margin|growth))$/i

/**
 * Returns the number format for a formula's result, based on the numbers that it adds up or multiplies.
 * @param header the first cell of the formula's column
 */
export function resultFormat(
  formula: string,
  references: SheetReference[],
  book: Map<string, Cell[][]>,
  header?: Cell,
): string | undefined {
  const calls = Array.from(formula.matchAll(/([A-Z][A-Z0-9.]*)\(/g), ([, name]) => name!)
  const isNamedShare = nameOfShares.test(String(header?.value)) && /\/(?!.*\*\s*100\b)/.test(formula)
  if (isNamedShare || isShare(formula, references)) return '0.00%'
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
const share = new RegExp(String.raw`^(?:${part}/${part}|IFERROR\(${part}/${part},(?:0|"")\))$`)

/** Whether a number is divided by another one in the same column, such as a part by the total. */
function isShare(formula: string, references: SheetReference[]): boolean {
  const columns = new Set(references.map(({ sheet, left, right }) => `${sheet}!${left}:${right}`))
  return references.length > 1 && columns.size === 1 && share.test(formula)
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

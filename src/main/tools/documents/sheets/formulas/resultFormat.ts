import type { Cell } from '../readCell'
import { isMoney, withDecimals } from './decimals'
import { calculates } from './readAmounts'
import type { SheetReference } from './readFormulas'

/** With any other function, or a division, the result is another kind of number. */
const keepsKind =
  /^(?:SUM|SUMIFS?|SUMPRODUCT|SUBTOTAL|AVERAGE|AVERAGEIFS?|MAX|MIN|ROUND|ROUNDUP|ROUNDDOWN|ABS|IF|IFERROR)$/

/** How many cells of a range may be without a format, such as an empty one, before the next. */
const looked = 5

/** The format in which a formula's result reads like the numbers that it adds up or multiplies. */
export function resultFormat(
  formula: string,
  references: SheetReference[],
  book: Map<string, Cell[][]>,
): string | undefined {
  const calls = Array.from(formula.matchAll(/([A-Z][A-Z0-9.]*)\(/g), ([, name]) => name!)
  if (isShare(formula, references)) return '0.00%'
  if (formula.replace(byNumber, '').includes('/') || !calls.every((name) => keepsKind.test(name)))
    return undefined
  const formats = references.filter(calculates).flatMap((reference) => formatOf(reference, book) ?? [])
  const isProduct = /\*|SUMPRODUCT/.test(formula)
  const amounts = formats.filter((one) => !isProduct || !/["%]/.test(one))
  const format = formats.find(isMoney) ?? amounts.find((one) => one.includes(',')) ?? amounts[0]
  return format && withThousands(isProduct && !isMoney(format) ? withDecimals(format, 0) : format)
}

const part = String.raw`(?:SUM\([^()]+\)|[^-+*/^&,()]+)`
const share = new RegExp(String.raw`^(?:${part}/${part}|IFERROR\(${part}/${part},(?:0|"")\))$`)

/** Whether a number is divided by another of its own column, such as a part by the total. */
function isShare(formula: string, references: SheetReference[]): boolean {
  const columns = new Set(references.map(({ sheet, left, right }) => `${sheet}!${left}:${right}`))
  return references.length > 1 && columns.size === 1 && share.test(formula)
}

/** Divided by a number that stands in the formula, such as 12 months or 1.13 with tax, an amount stays one. */
const byNumber = /\/(?:\d[\d.]*|\([\d.+]+%?\))(?![\w.%:])/g

/** A total is larger than the numbers that it is made of. */
function withThousands(format: string): string {
  return format.replace(/^([^#0]*)0(?=[^0]|$)(?!.*%)/, '$1#,##0')
}

function formatOf({ sheet, top, left, bottom, right }: SheetReference, book: Map<string, Cell[][]>) {
  const rows = book.get(sheet)!.slice(top - 1, Math.min(bottom, top - 1 + looked))
  for (const row of rows)
    for (const cell of row.slice(left - 1, Math.min(right, left - 1 + looked)))
      if (cell.numberFormat) return cell.numberFormat
  return undefined
}

import type { Cell } from '../readCell'
import { calculates } from './readAmounts'
import type { SheetReference } from './readFormulas'

/** With any other function, or a division, the result is another kind of number. */
const keepsKind = /^(?:SUM|SUMIFS?|SUMPRODUCT|SUBTOTAL|AVERAGE|MAX|MIN|ROUND|ABS|IF|IFERROR)$/
const money = /[¥$€£]|元|RMB|CNY|USD|EUR|GBP|HKD|JPY/

/** How many cells of a range may be without a format, such as an empty one, before the next. */
const looked = 5

/** The format in which a formula's result reads like the numbers that it adds up or multiplies. */
export function resultFormat(
  formula: string,
  references: SheetReference[],
  book: Map<string, Cell[][]>,
): string | undefined {
  const calls = Array.from(formula.matchAll(/([A-Z][A-Z0-9.]*)\(/g), ([, name]) => name!)
  if (formula.includes('/') || !calls.every((name) => keepsKind.test(name))) return undefined
  const formats = references.filter(calculates).flatMap((reference) => formatOf(reference, book) ?? [])
  const isProduct = /\*|SUMPRODUCT/.test(formula)
  const format =
    formats.find((one) => money.test(one)) ?? formats.find((one) => !isProduct || !/["%]/.test(one))
  return format && forTotals(format)
}

/** A total is larger than the numbers that it is made of, and money is told to the last coin. */
function forTotals(format: string): string {
  const withThousands = format.replace(/^([^#0]*)0(?=[^0]|$)(?!.*%)/, '$1#,##0')
  return money.test(format) ? withThousands.replace(/\.0(?!0)/, '.00') : withThousands
}

function formatOf({ sheet, top, left, bottom, right }: SheetReference, book: Map<string, Cell[][]>) {
  const rows = book.get(sheet)!.slice(top - 1, Math.min(bottom, top - 1 + looked))
  for (const row of rows)
    for (const cell of row.slice(left - 1, Math.min(right, left - 1 + looked)))
      if (cell.numberFormat) return cell.numberFormat
  return undefined
}

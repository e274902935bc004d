import type { Cell } from '../readCell'
import { parseFormula, type Expression } from '../../../../base/documents/calculation/parseFormula'

/** Whether a number format shows a date. */
export const isDateFormat = (format = ''): boolean => /[yd]/i.test(format.replace(/"[^"]*"|\[[^\]]*\]/g, ''))

/** The arguments that contain the possible results of a function. */
const resultArguments: Record<string, (args: (Expression | undefined)[]) => (Expression | undefined)[]> = {
  IF: (args) => args.slice(1),
  IFERROR: (args) => args,
  MAX: (args) => args,
  MIN: (args) => args,
  INDEX: (args) => args.slice(0, 1),
  MAXIFS: (args) => args.slice(0, 1),
  MINIFS: (args) => args.slice(0, 1),
  XLOOKUP: (args) => args.slice(2, 3),
  VLOOKUP: ([, table, column]) => {
    if (table?.kind !== 'range' || column?.kind !== 'constant') return []
    const left = table.range.left + Number(column.value) - 1
    return [{ ...table, range: { ...table.range, left, right: left } }]
  },
}

/** The first rows of a column that are searched for a date, because it can start with a header. */
const searchedRows = 5

/** Returns the number format of a formula's result if it is a date. */
export function resultDateFormat(
  formula: string,
  sheet: string,
  book: Map<string, Cell[][]>,
): string | undefined {
  const formatOf = (part: Expression | undefined): string | undefined => {
    if (part?.kind === 'range') {
      const { left, right, top, bottom } = part.range
      const rows = book.get(part.sheet ?? sheet)?.slice(top - 1, Math.min(bottom, top - 1 + searchedRows))
      return left === right
        ? rows?.map((row) => row[left - 1]?.numberFormat).find((format) => isDateFormat(format))
        : undefined
    }
    if (part?.kind === 'operator') {
      const [left, right] = [formatOf(part.left), formatOf(part.right)]
      if (part.operator === '+') return left && right ? undefined : (left ?? right)
      return part.operator === '-' && !right ? left : undefined
    }
    if (part?.kind !== 'call') return undefined
    const isDate = /^(?:DATE|EDATE|EOMONTH|TODAY|WORKDAY)$/.test(part.name)
    const results = isDate ? part.args : (resultArguments[part.name]?.(part.args) ?? [])
    return results.map(formatOf).find(Boolean) ?? (isDate ? 'yyyy-mm-dd' : undefined)
  }
  return formatOf(parseFormula(formula))
}

import type { OpenSheet } from '../../../base/documents/readWorkbook'
import { type CellRange, overlaps, parseRange } from '../sheets/address'

interface Area {
  sheet: string
  range: CellRange
}

const reference =
  /(?:(?:'((?:[^']|'')+)'|([\p{L}\p{N}_.]+))!)?(\$?[A-Z]{1,3}\$?\d+(?::\$?[A-Z]{1,3}\$?\d+)?|\$?[A-Z]{1,3}:\$?[A-Z]{1,3}|\$?\d+:\$?\d+)(?![\p{L}\p{N}_(!])/giu

/** A formula that reads more than the addresses in it: a name, a table's column, a place that is worked out. */
const readsMore =
  /[[\]]|\b(?:INDIRECT|OFFSET)\(|(?<![\p{L}\p{N}_.!'])[\p{L}_][\p{L}\p{N}_.]*(?![\p{L}\p{N}_.(!:'])/iu

/** The cells whose formulas read an area, also by way of others: their addresses by sheet. */
export function dependentCells(sheets: readonly OpenSheet[], changed: Area): Map<string, Set<string>> {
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
    const isTouched = ({ reads }: (typeof formulas)[number]) =>
      !reads ||
      reads.some((read) => areas.some((area) => isSameSheet(read, area) && overlaps(read.range, area.range)))
    const touched = rest.filter(isTouched)
    rest = rest.filter((formula) => !touched.includes(formula))
    for (const { sheet, address } of touched) found.set(sheet, (found.get(sheet) ?? new Set()).add(address))
    areas = touched
  }
  return found
}

const isSameSheet = (a: Area, b: Area) => a.sheet.toLowerCase() === b.sheet.toLowerCase()

/** Undefined where that can't be told. */
function areasIn(formula: string, sheet: string): Area[] | undefined {
  const plain = formula.replace(/"(?:[^"]|"")*"/g, '""')
  const areas: Area[] = []
  const rest = plain.replace(reference, (whole, quoted?: string, name?: string, address = '') => {
    const range = parseRange(address as string)
    if (range) areas.push({ sheet: quoted?.replaceAll("''", "'") ?? name ?? sheet, range })
    return range ? '' : whole
  })
  return readsMore.test(rest.replace(/\b(?:TRUE|FALSE)\b/gi, '')) ? undefined : areas
}

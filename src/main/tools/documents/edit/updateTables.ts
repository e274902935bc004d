/*
 * Keeps the table parts of a worksheet in step with cells that were just written. For each table
 * related to the sheet, header cells inside the written range rename columns, and rows directly
 * below may extend the table. A rename also rewrites formulas in the worksheets, which go straight
 * into the archive, while the table's own XML is passed along and stored at the end if it changed.
 */
import type JSZip from 'jszip'
import { partsNamedBy } from '../../../base/documents/readSlides'
import { readXml } from '../../../base/documents/readXml'
import { type CellRange, colNumToLetter, parseRange } from '../../../base/documents/address'
import { escapeXml } from './XmlEdits'

interface WrittenCells {
  range: CellRange
  values: string[][]
}

/**
 * Updates a sheet's tables after cells were written, as Excel does. Column names must equal the header cells, or
 * Excel reports a damaged workbook. A row written directly below a table becomes part of it.
 */
export async function updateTables(
  file: JSZip,
  sheet: string,
  { range, values }: WrittenCells,
): Promise<void> {
  const read = async (name: string) => (await file.file(name)?.async('string')) ?? ''
  for (const part of (await partsNamedBy(sheet, read)).values()) {
    if (!part.includes('/tables/')) continue
    const source = await read(part)
    const table = [...readXml(source)].find(
      (piece) => piece.kind === 'open' && /^(?:\w+:)?table$/.test(piece.name),
    )
    const area = table?.kind === 'open' ? parseRange(table.attribute('ref') ?? '') : undefined
    if (table?.kind !== 'open' || !area) continue
    let xml = source
    if (table.attribute('headerRowCount') !== '0' && range.top <= area.top && range.bottom >= area.top)
      for (
        let column = Math.max(range.left, area.left);
        column <= Math.min(range.right, area.right);
        column++
      ) {
        // Both indexes are relative: for a table at B2:D5 and a write to A1:C3, column B takes
        // values[1][1] and becomes table column 0.
        const name = values[area.top - range.top]![column - range.left]!
        xml = await renameColumn(file, xml, column - area.left, name)
      }
    const isBelow = range.top === area.bottom + 1 && range.left >= area.left && range.right <= area.right
    // A table with a totals row doesn't grow, nor does any table when only empty text was written.
    if (isBelow && !Number(table.attribute('totalsRowCount')) && values.flat().some(Boolean)) {
      const corner = (row: number) => `:${colNumToLetter(area.right)}${row}"`
      // After a write to A6:B7, a table at A1:C5 has `:C5"` changed to `:C7"`, wherever a range
      // ends there. The closing quote keeps `:C50` from matching.
      xml = xml.replaceAll(corner(area.bottom), corner(range.bottom))
    }
    if (xml !== source) file.file(part, xml)
  }
}

/** Renames a table's column, also in the formulas that refer to it. */
async function renameColumn(file: JSZip, table: string, index: number, name: string): Promise<string> {
  const columns = [...table.matchAll(/<(?:\w+:)?tableColumn\b[^>]*?\sname="([^"]*)"[^>]*>/g)]
  const column = columns[index]
  // The name is escaped before it is compared, because the names found in the XML are escaped too.
  const fresh = escapeXml(name).replaceAll('"', '&quot;')
  // An unchanged name returns before the checks, so writing the same header again can't fail.
  if (!column || column[1] === fresh) return table
  const isTaken = columns.some((other) => other !== column && other[1]!.toLowerCase() === fresh.toLowerCase())
  if (!name || isTaken || /[[\]#'\n]/.test(name))
    throw new Error(
      `没有写入：这一格是表格的列名，不能为空、不能和别的列重名，也不能含有 [ ] # '：${name || '（空）'}`,
    )
  // The function as replacement keeps a `$` in the new name from being read as a pattern.
  const rename = (formula: string) => formula.replaceAll(`[${column[1]}]`, () => `[${fresh}]`)
  const inFormulas = (xml: string) =>
    xml.replace(/<((?:\w+:)?(?:f|calculatedColumnFormula|totalsRowFormula))\b[^>]*>[^<]*<\/\1>/g, rename)
  for (const part of file.file(/^xl\/worksheets\/[^/]+\.xml$/)) {
    const xml = await part.async('string')
    const changed = inFormulas(xml)
    if (changed !== xml) file.file(part.name, changed)
  }
  const [whole] = column
  const renamed = whole.replace(/(\sname=)"[^"]*"/, (_, start: string) => `${start}"${fresh}"`)
  // Cutting at the match's index changes this one element; the table's own formulas follow.
  return inFormulas(table.slice(0, column.index) + renamed + table.slice(column.index + whole.length))
}

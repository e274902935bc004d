import type { IXmlableObject } from 'docx'
import { textWidth } from '../../text/textWidth'
import { attributeOf, childrenOf, rowsOf, textOf, withRows } from './documentXml'
import { cellMargin } from '../file/fitTable'

/** The number of rows that are laid out to find how many fit on a page. */
const sampleRows = 150

export function isLongTable(block: IXmlableObject): boolean {
  return rowsOf(block).length > 2 * sampleRows
}

/** Returns the first rows of a table, with a bookmark in each row to find its page. */
export function sampleOf(table: IXmlableObject, name: string): IXmlableObject {
  const rows = rowsOf(table).slice(0, sampleRows)
  return withRows(
    table,
    rows.map((row, at) => withBookmark(row, `${name}.${at}`)),
  )
}

/**
 * Removes as many rows from a table as fill whole pages. What follows the table keeps its position on the page, but
 * its page number is lower by `pages`.
 * @param characterSize the size of the table's text, in twentieths of a point
 */
export function withoutWholePages(
  table: IXmlableObject,
  name: string,
  pages: ReadonlyMap<string, string>,
  characterSize: number,
): { table: IXmlableObject; pages: number } {
  const rows = rowsOf(table)
  const lineWidths = childrenOf(table, 'w:tbl')
    .flatMap((part) => childrenOf(part, 'w:tblGrid'))
    .map(
      (column) =>
        (Number(attributeOf(column, 'w:gridCol', 'w:w')) - 2 * cellMargin(characterSize / 10)) /
        characterSize,
    )
  const heights = rows.map((row) => heightOf(row, lineWidths))
  const sum = (from: number, to: number) =>
    heights.slice(from, to).reduce((total, height) => total + height, 0)

  const starts = rows
    .slice(0, sampleRows)
    .flatMap((_, at) => (at > 0 && pages.get(`${name}.${at}`) !== pages.get(`${name}.${at - 1}`) ? [at] : []))
  const [first = 0, last = 0] = [starts[0], starts.at(-1)]
  if (first === last) return { table, pages: 0 }
  const page = sum(first, last) / (starts.length - 1)

  let removed = { pages: 0, end: sampleRows }
  let height = 0
  for (let at = sampleRows; at < rows.length; at++) {
    height += heights[at]!
    if (height >= (removed.pages + 1) * page - heights[at]! / 2)
      removed = { pages: removed.pages + 1, end: at + 1 }
  }
  return {
    table: withRows(table, [...rows.slice(0, sampleRows), ...rows.slice(removed.end)]),
    pages: removed.pages,
  }
}

/** Estimates the height of a row in lines. */
function heightOf(row: IXmlableObject, lineWidths: number[]): number {
  const cells = childrenOf(row, 'w:tr').filter((part) => 'w:tc' in part)
  const lines = cells.map((cell, column) =>
    textOf(cell)
      .split('\n')
      .reduce((count, line) => count + Math.max(1, Math.ceil(textWidth(line) / lineWidths[column]!)), 0),
  )
  return Math.max(...lines) + 0.4
}

function withBookmark(row: IXmlableObject, name: string): IXmlableObject {
  const mark = { 'w:bookmarkStart': { _attr: { 'w:name': name, 'w:id': name } } }
  const [properties = {}, cell = {}, ...cells] = childrenOf(row, 'w:tr')
  const paragraphs = childrenOf(cell, 'w:tc').map((part) =>
    'w:p' in part ? { 'w:p': [...childrenOf(part, 'w:p'), mark] } : part,
  )
  return { 'w:tr': [properties, { 'w:tc': paragraphs }, ...cells] }
}

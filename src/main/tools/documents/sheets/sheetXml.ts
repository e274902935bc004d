import { colNumToLetter, type CellRange } from '../../../base/documents/address'
import { escapeXml } from '../edit/XmlEdits'
import { columnWidths, countLines, isMerged } from './columnWidths'
import { isDateFormat } from './formulas/dateFormat'
import type { IndexedList } from './IndexedList'
import type { Cell } from './readCell'
import type { Sheet } from './sheet'
import { attributes, listXml, type Style, type Styles } from './Styles'

/** The height of a row with one line of text, in points. */
const rowHeight = 20

interface WrittenRow {
  height?: number
  cells: WrittenCell[]
}

interface WrittenCell {
  /** The index of its format. */
  style: number
  type?: string
  value?: string | number
  formula?: string
  /** Whether the formula calculates with whole ranges. */
  isArray?: boolean
}

/** The lists that all sheets of a workbook share. */
export interface SharedLists {
  styles: Styles
  texts: IndexedList
}

/** Returns the XML of a sheet. */
export function sheetXml(sheet: Sheet, lists: SharedLists): string {
  const { header, rows, merges, freezeRow, autoFilter } = sheet
  const widths = columnWidths(sheet)
  const written = rows.map((row, index) =>
    writtenRow(row, { sheet, widths, place: index + (header ? 2 : 1), ...lists }),
  )
  if (header) {
    const cells = header.map((cell) => writtenCell(cell, headerStyle(cell), lists))
    written.unshift({ cells, ...(cells.length > 0 && { height: 30 }) })
  }
  for (const range of merges) mergeCells(range, written)

  const active = header ? 'A2' : 'A1'
  // Excel rejects a frozen view without frozen rows.
  const isFrozen = freezeRow && header
  const pane = isFrozen ? '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/>' : ''
  const selection = { ...(isFrozen && { pane: 'bottomLeft' }), activeCell: active, sqref: active }
  const columns = widths.map(
    (width, index) => `<col${attributes({ min: index + 1, max: index + 1, width, customWidth: 1 })}/>`,
  )
  const isWide = widths.reduce((sum, width) => sum + width, 0) > 90
  return [
    '<worksheet xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main">',
    '<sheetPr><pageSetUpPr fitToPage="1"/></sheetPr>',
    `<sheetViews><sheetView workbookViewId="0">${pane}<selection${attributes(selection)}/></sheetView></sheetViews>`,
    `<sheetFormatPr defaultRowHeight="${rowHeight}" customHeight="1"/>`,
    columns.length > 0 ? `<cols>${columns.join('')}</cols>` : '',
    `<sheetData>${written.map(rowXml).join('')}</sheetData>`,
    autoFilter && header && rows.length > 0
      ? `<autoFilter ref="A1:${colNumToLetter(header.length)}${rows.length + 1}"/>`
      : '',
    listXml(
      'mergeCells',
      merges.map((range) => `<mergeCell ref="${nameOf(range)}"/>`),
    ),
    '<printOptions horizontalCentered="1"/>',
    '<pageMargins left="0.7" right="0.7" top="0.75" bottom="0.75" header="0.3" footer="0.3"/>',
    `<pageSetup paperSize="9" orientation="${isWide ? 'landscape' : 'portrait'}" fitToHeight="0"/>`, // A4
    '</worksheet>',
  ].join('')
}

const nameOf = ({ left, top, right, bottom }: CellRange): string =>
  `${colNumToLetter(left)}${top}:${colNumToLetter(right)}${bottom}`

function rowXml({ height, cells }: WrittenRow, index: number): string {
  const number = index + 1
  const xml = cells.map((cell, column) => cellXml(cell, `${colNumToLetter(column + 1)}${number}`))
  const look = height === undefined ? '' : attributes({ ht: height, customHeight: 1 })
  return `<row r="${number}"${look}>${xml.join('')}</row>`
}

function cellXml({ style, type, value, formula, isArray }: WrittenCell, address: string): string {
  const range = isArray ? attributes({ t: 'array', ref: address }) : ''
  const content = [
    formula === undefined ? '' : `<f${range}>${escapeXml(formula)}</f>`,
    value === undefined ? '' : `<v>${escapeXml(String(value))}</v>`,
  ].join('')
  return `<c${attributes({ r: address, s: style, ...(type && { t: type }) })}${content ? `>${content}</c>` : '/>'}`
}

/**
 * Empties the cells that a merged cell covers, and gives them its format, because each draws its part of the border.
 */
function mergeCells({ left, top, right, bottom }: CellRange, rows: WrittenRow[]): void {
  const first = rows[top - 1]?.cells[left - 1] ?? { style: 0 }
  for (let row = top; row <= bottom; row++) {
    const { cells } = (rows[row - 1] ??= { cells: [] })
    for (let column = left; column <= right; column++) cells[column - 1] = { style: first.style }
  }
  rows[top - 1]!.cells[left - 1] = first
}

function writtenRow(
  { cells, height }: Sheet['rows'][number],
  { sheet, widths, place, ...lists }: SharedLists & { sheet: Sheet; widths: number[]; place: number },
): WrittenRow {
  const isTotal = /^(?:合\s*计|总\s*计|total)$/i.test(String(cells[0]?.value ?? '').trim())
  const lines = cells.map((cell, column) =>
    countLines(cell, isMerged(sheet, place, column + 1) ? Infinity : widths[column]!),
  )
  const heights = cells.map(({ font }, column) => lines[column]! * (font?.size ?? 11) * 1.4 + 4.6)
  const needed = Math.min(409, Math.max(...heights, rowHeight))
  return {
    height: height ?? (needed > rowHeight ? needed : undefined),
    cells: cells.map((cell, column) => {
      const isRowNumber = column === 0 && typeof (cell.value ?? cell.result) === 'number'
      const isCentered = isRowNumber || isDateFormat(cell.numberFormat)
      const own = ownStyle({ ...cell, wrap: cell.wrap ?? lines[column]! > 1 })
      const style = {
        ...own,
        font: own.font ?? { bold: isTotal },
        border: cell.border === undefined ? 'thin' : own.border,
        alignment: { vertical: 'center', ...(isCentered && { horizontal: 'center' }), ...own.alignment },
      }
      return writtenCell(cell, style, lists)
    }),
  }
}

function headerStyle(cell: Cell): Style {
  if (!cell.isPlain) return ownStyle(cell)
  return {
    font: { bold: true, color: 'FFFFFFFF' },
    fill: 'FF1F4E79',
    border: 'thin',
    alignment: { horizontal: 'center', vertical: 'center', wrapText: '1' },
  }
}

/** Returns the format that the model has given to a cell. */
function ownStyle({ font, fill, align, wrap, rotation, numberFormat, border }: Cell): Style {
  const alignment = {
    ...((align || wrap) && { vertical: 'center' }),
    ...(align && { horizontal: align }),
    ...(wrap && { wrapText: '1' }),
    // The file counts upwards to 90, and downwards from 91 to 180.
    ...(rotation !== undefined && { textRotation: String(rotation < 0 ? 90 - rotation : rotation) }),
  }
  return { font, fill, numberFormat, border: border || undefined, alignment }
}

function writtenCell(cell: Cell, look: Style, { styles, texts }: SharedLists): WrittenCell {
  const { value, formula, result, isArray } = cell
  const style = styles.indexOf(look)
  if (formula !== undefined) return { style, formula, isArray, ...stored(result) }
  return {
    style,
    ...(typeof value === 'string' ? { type: 's', value: texts.indexOf(value) } : stored(value)),
  }
}

function stored(value: Cell['result']): Pick<WrittenCell, 'type' | 'value'> {
  if (typeof value === 'object') return { type: 'e', value: value.error }
  if (typeof value === 'boolean') return { type: 'b', value: value ? 1 : 0 }
  return { value, ...(typeof value === 'string' && { type: 'str' }) }
}

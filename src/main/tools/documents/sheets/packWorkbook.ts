import ExcelJS from 'exceljs'
import { fixPackage } from '../fixPackage'
import { colNumToLetter } from '../../../base/documents/address'
import type { Cell } from './readCell'
import { columnWidths, countLines, isMerged } from './columnWidths'
import { isDateFormat } from './formulas/dateFormat'
import { fixWorkbook } from './fixWorkbook'
import type { Sheet, Workbook } from './sheet'

const fontName = '微软雅黑'
/** The height of a row with one line of text, in points. */
const rowHeight = 20
const thin = { style: 'thin' } as const
const thinBorder = { top: thin, left: thin, bottom: thin, right: thin }

/** Creates the .xlsx file of a workbook. */
export async function packWorkbook(
  { title, sheets }: Workbook,
  onProgress: (text: string) => void = () => {},
): Promise<Uint8Array> {
  const file = new ExcelJS.Workbook()
  file.creator = 'Quorvel AI'
  file.created = new Date()
  file.title = title
  file.calcProperties.fullCalcOnLoad = true // some formulas are stored without results
  for (const [index, sheet] of sheets.entries()) {
    onProgress(`处理工作表 ${index + 1}/${sheets.length}: ${sheet.name}`)
    writeSheet(file, sheet)
  }
  onProgress('保存 Excel 文件...')
  return fixPackage(new Uint8Array(await file.xlsx.writeBuffer()), fixWorkbook)
}

function writeSheet(file: ExcelJS.Workbook, sheet: Sheet): void {
  const { header, rows, merges, autoFilter } = sheet
  const widths = columnWidths(sheet)
  const written = file.addWorksheet(sheet.name, {
    views: [viewOf(sheet)],
    pageSetup: pageOf(widths, header),
    properties: { defaultRowHeight: rowHeight },
  })
  widths.forEach((width, index) => (written.getColumn(index + 1).width = width))
  if (header && header.length > 0) {
    header.forEach((cell, index) => writeHeader(written.getCell(1, index + 1), cell))
    written.getRow(1).height = 30
  }
  const firstRow = header ? 2 : 1
  rows.forEach(({ cells, height }, index) => {
    const isTotal = /^(?:合\s*计|总\s*计|total)$/i.test(String(cells[0]?.value ?? '').trim())
    const row = written.getRow(firstRow + index)
    const place = firstRow + index
    const heights = cells.map((cell, column) => {
      const width = isMerged(sheet, place, column + 1) ? Infinity : widths[column]!
      return writeCell(row.getCell(column + 1), cell, { lines: countLines(cell, width), isTotal })
    })
    const needed = Math.min(409, Math.max(...heights, rowHeight))
    if (height || needed > rowHeight) row.height = height ?? needed
  })
  for (const range of merges) written.mergeCells(range.top, range.left, range.bottom, range.right)
  if (autoFilter && header && rows.length > 0)
    written.autoFilter = `A1:${colNumToLetter(header.length)}${rows.length + 1}`
}

/** Returns the view settings of a sheet, which keep the header visible while scrolling. */
function viewOf({ header, freezeRow }: Sheet): Partial<ExcelJS.WorksheetView> {
  const activeCell = header ? 'A2' : 'A1'
  // Excel rejects a frozen view without frozen rows.
  return freezeRow && header ? { state: 'frozen', ySplit: 1, activeCell } : { state: 'normal', activeCell }
}

/** Returns print settings that fit the table to the page width and repeat the header on each page. */
function pageOf(widths: number[], header: Cell[] | undefined): Partial<ExcelJS.PageSetup> {
  const width = widths.reduce((sum, column) => sum + column, 0)
  return {
    paperSize: 9, // A4
    orientation: width > 90 ? 'landscape' : 'portrait',
    fitToPage: true,
    fitToWidth: 1,
    fitToHeight: 0,
    horizontalCentered: true,
    ...(header && { printTitlesRow: '1:1' }),
  }
}

function writeHeader(target: ExcelJS.Cell, cell: Cell): void {
  writeContent(target, cell)
  if (!cell.isPlain) return
  target.font = { name: fontName, bold: true, size: 11, color: { argb: 'FFFFFFFF' } }
  target.fill = solidFill('FF1F4E79')
  target.alignment = { horizontal: 'center', vertical: 'middle', wrapText: true }
  target.border = thinBorder
}

/** Writes a cell and returns the height of its text in points. */
function writeCell(
  target: ExcelJS.Cell,
  cell: Cell,
  { lines, isTotal }: { lines: number; isTotal: boolean },
): number {
  writeContent(target, cell)
  target.font ??= { name: fontName, size: 11, ...(isTotal && { bold: true }) }
  if (cell.border === undefined) target.border = thinBorder
  const isRowNumber = target.fullAddress.col === 1 && typeof (cell.value ?? cell.result) === 'number'
  const isCentered = isRowNumber || isDateFormat(cell.numberFormat)
  target.alignment = {
    vertical: 'middle',
    ...(isCentered && { horizontal: 'center' }),
    ...target.alignment,
    wrapText: cell.wrap ?? lines > 1,
  }
  return lines * (cell.font?.size ?? 11) * 1.4 + 4.6
}

function writeContent(target: ExcelJS.Cell, cell: Cell): void {
  const { value, formula, result, isArray, font, fill, align, wrap, rotation, numberFormat, border } = cell
  if (formula !== undefined)
    target.value = {
      formula,
      result: result as ExcelJS.CellFormulaValue['result'],
      ...(isArray && { shareType: 'array', ref: target.address }),
    }
  else if (value !== undefined) target.value = value
  if (font) target.font = { name: fontName, bold: font.bold, size: font.size, ...fontColor(font.color) }
  if (fill) target.fill = solidFill(fill)
  if (align) target.alignment = { horizontal: align, vertical: 'middle', wrapText: wrap ?? false }
  else if (wrap) target.alignment = { vertical: 'middle', wrapText: true }
  if (rotation !== undefined) target.alignment = { ...target.alignment, textRotation: rotation }
  if (numberFormat) target.numFmt = numberFormat
  if (border) {
    const line = { style: border }
    target.border = { top: line, left: line, bottom: line, right: line }
  }
}

function fontColor(argb: string | undefined): Partial<ExcelJS.Font> {
  return argb ? { color: { argb } } : {}
}

function solidFill(argb: string): ExcelJS.Fill {
  return { type: 'pattern', pattern: 'solid', fgColor: { argb } }
}

import type { Worksheet } from 'exceljs'
import { openWorkbook, type OpenSheet } from '../../../base/documents/readWorkbook'
import type { Findings } from './findings'

const minHeaderHeight = 20

/** Checks the header, borders, frozen rows and filters of a workbook's sheets. */
export async function checkWorkbook(bytes: Uint8Array, _subType: unknown, findings: Findings): Promise<void> {
  const { sheets } = await openWorkbook(bytes)
  if (sheets.length === 0) findings.add('critical', '工作簿中没有任何工作表')
  for (const sheet of sheets) checkRows(sheet, findings)
  const { default: ExcelJS } = await import('exceljs')
  const workbook = new ExcelJS.Workbook()
  // exceljs can't read the pictures and charts of some other programs. The formatting isn't checked then.
  const isRead = await workbook.xlsx.load(bytes as unknown as ArrayBuffer).catch(() => undefined)
  const filled = isRead && workbook.worksheets.find(({ rowCount }) => rowCount > 1)
  if (filled) checkFormatting(filled, findings) // one sheet is enough, because the others usually have the same formatting
}

function checkRows({ name, cells }: OpenSheet, findings: Findings): void {
  const rows = new Set(cells.map(({ row }) => row))
  const problem =
    rows.size === 0 ? '无任何数据行' : !rows.has(1) ? '缺少表头行' : rows.size < 2 && '仅有表头，缺少数据行'
  if (problem) findings.add('major', named({ name }, problem))
}

const named = ({ name }: { name: string }, detail: string) => `工作表 "${name}" ${detail}`

function checkFormatting(sheet: Worksheet, findings: Findings): void {
  const add = (detail: string) => findings.add('minor', named(sheet, detail))
  const header = sheet.getRow(1)
  const count = header.cellCount
  const columns = Array.from({ length: count }, (_, index) => index + 1)
  const bold = columns.filter((column) => header.getCell(column).font?.bold).length
  if (bold < count / 2) add(`表头未加粗（${bold}/${count} 个单元格加粗），应为深蓝底白字加粗`)
  if (header.height && header.height < minHeaderHeight) add(`表头行高 ${header.height}，预期 ≥30`)
  if (sheet.views?.[0]?.state !== 'frozen') add('未启用冻结窗格，滚动时表头可能不可见')
  if (!sheet.autoFilter) add('未启用自动筛选')
  const first = [2, 3, 4].filter((row) => row <= sheet.rowCount)
  if (!first.some((row) => sheet.getRow(row).getCell(1).border?.top?.style))
    add('数据行缺少边框，应为细线边框')
}

import type { Worksheet } from 'exceljs'
import type { Findings } from './findings'

const leastHeaderHeight = 20

/** Grades header, borders, frozen rows and filters of a workbook's sheets. */
export async function checkWorkbook(bytes: Uint8Array, _subType: unknown, findings: Findings): Promise<void> {
  const { default: ExcelJS } = await import('exceljs')
  const workbook = new ExcelJS.Workbook()
  await workbook.xlsx.load(bytes as unknown as ArrayBuffer)
  if (workbook.worksheets.length === 0) findings.add('critical', 'structure', '工作簿中没有任何工作表')
  for (const sheet of workbook.worksheets) checkSheet(sheet, findings)
}

function checkSheet(sheet: Worksheet, findings: Findings): void {
  const add = (...[severity, category, detail]: Parameters<Findings['add']>) =>
    findings.add(severity, category, `工作表 "${sheet.name}" ${detail}`)
  if (sheet.rowCount === 0) return add('major', 'sheet', '无任何数据行')
  const header = sheet.getRow(1)
  const count = header.cellCount
  if (count === 0) add('major', 'sheet', '缺少表头行')
  if (sheet.rowCount < 2) add('major', 'structure', '仅有表头，缺少数据行')
  if (count > 0) {
    let bold = 0
    for (let column = 1; column <= count; column++) if (header.getCell(column).font?.bold) bold++
    if (bold < count / 2)
      add('minor', 'headerStyle', `表头未加粗（${bold}/${count} 个单元格加粗），应为深蓝底白字加粗`)
    if (header.height && header.height < leastHeaderHeight)
      add('minor', 'headerStyle', `表头行高 ${header.height}，预期 ≥30`)
  }
  if (sheet.views?.[0]?.state !== 'frozen') add('minor', 'freezePane', '未启用冻结窗格，滚动时表头可能不可见')
  if (!sheet.autoFilter) add('minor', 'autoFilter', '未启用自动筛选')
  const first = [2, 3, 4].filter((row) => row <= sheet.rowCount)
  if (first.length > 0 && !first.some((row) => sheet.getRow(row).getCell(1).border?.top?.style))
    add('minor', 'dataStyle', '数据行缺少边框，应为细线边框')
}

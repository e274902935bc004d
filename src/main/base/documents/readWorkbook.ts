import type { Cell, CellValue } from 'exceljs'
import { markdownTable } from './markdownTable'

/** All sheets as Markdown, with the names of rows and columns, so that a cell can be spoken of. */
export async function readWorkbook(bytes: Uint8Array): Promise<string> {
  const { Workbook } = (await import('exceljs')).default
  const workbook = new Workbook()
  await workbook.xlsx.load(bytes.buffer as ArrayBuffer)
  return workbook.worksheets
    .map((sheet) => {
      const rows: string[][] = []
      let columns = 0
      sheet.eachRow((row, number) => {
        const cells = [String(number)]
        row.eachCell((cell, column) => {
          for (let at = cells.length; at < column; at++) cells.push('')
          cells[column] = textOf(cell)
        })
        columns = Math.max(columns, cells.length - 1)
        rows.push(cells)
      })
      const letters = Array.from({ length: columns }, (_, at) => sheet.getColumn(at + 1).letter)
      const hidden = sheet.state === 'visible' ? '' : '，隐藏'
      const title = `## ${sheet.name}（${rows.length} 行 × ${columns} 列${hidden}）`
      return rows.length > 0 ? `${title}\n\n${markdownTable([['', ...letters], ...rows])}` : title
    })
    .join('\n\n')
}

/** Merged cells share one value, which stands in the first. */
const textOf = (cell: Cell): string =>
  cell.isMerged && cell.master !== cell ? '' : valueText(cell.value, cell.numFmt)

function valueText(value: CellValue, format = ''): string {
  if (value === null || value === undefined) return ''
  if (value instanceof Date)
    return value
      .toISOString()
      .replace(/T00:00:00\.000Z$|\.000Z$/, '')
      .replace('T', ' ')
  if (typeof value === 'number')
    return /%/.test(format) ? `${Number((value * 100).toFixed(2))}%` : String(Number(value.toPrecision(15)))
  if (typeof value !== 'object') return String(value)
  if ('richText' in value) return value.richText.map(({ text }) => text).join('')
  if ('error' in value) return value.error
  if ('hyperlink' in value) return valueText(value.text as CellValue)
  const { result } = value
  if (result !== undefined) return valueText(result, format)
  return 'formula' in value ? `=${value.formula}` : ''
}

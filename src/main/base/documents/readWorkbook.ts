import type { Cell, CellValue, Worksheet } from 'exceljs'
import { markdownTable } from './markdownTable'

/** All sheets as Markdown, with the names of rows and columns, so that a cell can be spoken of. */
export async function readWorkbook(bytes: Uint8Array): Promise<string> {
  const { Workbook } = (await import('exceljs')).default
  const workbook = new Workbook()
  await workbook.xlsx.load(bytes.buffer as ArrayBuffer)
  return workbook.worksheets.map(sheetText).join('\n\n')
}

/** Without empty columns: a stray cell at the far right would make thousands of them. */
function sheetText(sheet: Worksheet): string {
  const rows: { number: number; texts: Map<number, string> }[] = []
  const used = new Set<number>()
  sheet.eachRow((row, number) => {
    const texts = new Map<number, string>()
    row.eachCell((cell, column) => {
      const text = textOf(cell)
      if (text) texts.set(column, text)
      if (text) used.add(column)
    })
    rows.push({ number, texts })
  })
  const columns = [...used].toSorted((a, b) => a - b)
  const hidden = sheet.state === 'visible' ? '' : '，隐藏'
  const title = `## ${sheet.name}（${rows.length} 行 × ${columns.length} 列${hidden}）`
  if (rows.length === 0) return title
  const head = ['', ...columns.map((column) => sheet.getColumn(column).letter)]
  const table = rows.map(({ number, texts }) => [
    String(number),
    ...columns.map((column) => texts.get(column) ?? ''),
  ])
  return `${title}\n\n${markdownTable([head, ...table])}`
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

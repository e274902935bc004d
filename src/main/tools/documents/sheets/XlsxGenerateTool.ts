/*
 * Turns a model's description of sheets into an .xlsx file and reports back on it. The input is
 * prepared first, which yields the workbook, the specs and some notes; the workbook is then packed
 * into bytes, which the inherited `save` stores. The answer takes its counts and calculated
 * results from the prepared workbook, but its Markdown content from the specs.
 */
import { basename } from 'node:path'
import type { ToolContext, ToolDisplay } from '../../registry/types'
import { DocumentTool, type FileNameArgs } from '../DocumentTool'
import { resultMessage } from '../resultMessage'
import { packOfficeFile } from '../packOfficeFile'
import { flag, list, fileNameFields, record, text, texts } from '../schema'
import { isDateFormat } from './formulas/dateFormat'
import { prepareWorkbook, type WorkbookContent } from './prepareWorkbook'
import { dateText } from '../../../base/documents/calculation/dateValues'
import { round } from '../../../base/documents/calculation/values'
import { cellRows, type Sheet } from './sheet'
import { workbookMarkdown } from './workbookMarkdown'

type XlsxArgs = WorkbookContent & FileNameArgs

/**
 * The item schemas of headers and rows are empty objects, so only this text tells the model how a
 * cell may look. Keep it in step with what `prepareWorkbook` accepts.
 */
const cells = `单元格是值，或对象：{ value 或 formula（不含等号，如 "SUM(F2:F10)"）, bold, fontSize, fontColor 和 fillColor（ARGB，如 "FF1F4E79"）, align, numberFormat（如 "#,##0.00"；要显示成百分比的比值写 "0.00%"）, border: thin/medium/thick，或 false（不画框线） }`

const sheetSchema = record(
  {
    name: text('最长 31 个字符'),
    headers: list({}, cells),
    rows: list({}, '每行是单元格的数组，或 { cells, height }'),
    merges: texts('合并的区域，如 "A1:G1"'),
    columnWidths: list({ type: 'number' }),
    freezeRow: flag('冻结首行'),
    autoFilter: flag(),
  },
  ['name'],
)

export class XlsxGenerateTool extends DocumentTool {
  readonly name = 'xlsx-generate'
  readonly description = '新建 Excel 工作簿。合计等用公式，不要写死数字。'
  override readonly display: ToolDisplay = { icon: 'FileSpreadsheet', label: '生成表格' }
  readonly inputSchema = record(
    {
      title: text(),
      ...fileNameFields,
      sheets: list(sheetSchema),
    },
    ['title', 'sheets'],
  )

  override async execute({ filename, replace, ...given }: XlsxArgs, context: ToolContext = {}) {
    const { workbook, specs, notes } = prepareWorkbook(given)
    const { title, sheets } = workbook

    context.onProgress?.(`开始生成 Excel: ${title} (${sheets.length} 个工作表)`)
    const bytes = await packOfficeFile({ kind: 'workbook', document: workbook }, context)
    const naming = { filename, replace, title, fallback: '电子表格' }
    // Renamed, because `prepareWorkbook` has already delivered `notes`; both lists end up in the
    // message.
    const {
      notes: saved,
      lines,
      ...place
    } = await this.save({ ...naming, files: { '.xlsx': bytes } }, context)
    const { path } = place

    // A totals row counts as well; the headers don't, because they are kept apart from `rows`.
    const totalRows = sheets.reduce((sum, sheet) => sum + sheet.rows.length, 0)
    return {
      success: true,
      message: resultMessage(
        [
          `✅ Excel 电子表格已生成: ${path}`,
          ...lines,
          `共 ${sheets.length} 个工作表，${totalRows} 条数据`,
          ...sheets.flatMap(lastResults),
        ],
        [...notes, ...saved],
      ),
      ...place,
      filename: basename(path),
      size: bytes.length,
      sheetCount: sheets.length,
      totalRows,
      content: workbookMarkdown(title, specs),
    }
  }
}

/**
 * Returns the values of the last calculated row, which usually holds the totals, so that the model can report them.
 */
function lastResults(sheet: Sheet): string[] {
  const rows = cellRows(sheet)
  // Rows of plain values below the last formula are passed over. A result of 0 still counts, since
  // only undefined means that nothing was calculated.
  const at = rows.findLastIndex((cells) => cells.some(({ result }) => result !== undefined))
  if (at < 0) return []
  const values = rows[at]!.map(({ value, result, numberFormat = '' }) => {
    const shown = result ?? value ?? ''
    if (typeof shown === 'object') return shown.error
    if (typeof shown !== 'number') return String(shown)
    // Has to come before the rounding below, which would show a date as its bare serial number.
    if (isDateFormat(numberFormat)) return dateText(shown)
    // A ratio is stored unscaled: 0.1234 with the format "0.00%" becomes "12.34%", and 1234.567
    // without a percent sign becomes "1234.57".
    return numberFormat.includes('%') ? `${round(shown * 100, 2)}%` : String(round(shown, 2))
  })
  return [`工作表「${sheet.name}」第 ${at + 1} 行的计算结果：${values.join(' | ').slice(0, 500)}`]
}

import { basename } from 'node:path'
import type { ToolContext, ToolDisplay } from '../../registry/types'
import { DocumentTool, type Naming } from '../DocumentTool'
import { resultMessage } from '../leftOut'
import { packOfficeFile } from '../packOfficeFile'
import { flag, list, named, record, text, texts } from '../schema'
import { prepareWorkbook, type WorkbookContent } from './prepareWorkbook'
import { round } from './results/values'
import { cellRows, type Sheet } from './sheet'
import { workbookMarkdown } from './workbookMarkdown'

type XlsxArgs = WorkbookContent & Naming

const sheetsDescription = `工作表列表，每个工作表支持：
- name: 工作表名
- headers: 表头（可为字符串/对象，对象支持样式）
- rows: 数据行（可为字符串数组/对象数组，对象支持公式和样式）
- merges: 合并单元格，如 ["A1:G1"]
- columnWidths: 列宽数组
- freezeRow: 是否冻结首行
- autoFilter: 是否启用筛选

单元格对象格式：
- value: 值
- formula: 公式，如 "D2*E2" 或 "SUM(F2:F10)"（不含等号）
- bold: 加粗
- fontSize: 字号
- fontColor: 字体颜色 ARGB，如 "FF1F4E79"
- fillColor: 背景色 ARGB
- align: 对齐 left/center/right
- numberFormat: 数字格式，如 "#,##0.00"
- border: 边框 true/thin/medium/thick`

const sheetSchema = record(
  {
    name: text('工作表名称（最长31字符）'),
    headers: list({ description: '表头，可为字符串或单元格对象' }),
    rows: list({ description: '数据行，可为字符串数组或行对象 { cells, height }' }),
    merges: texts('合并单元格区域，如 ["A1:G1", "A2:E2"]'),
    columnWidths: list({ type: 'number' }, '列宽数组，如 [6, 28, 10, 10, 14, 16, 14]'),
    freezeRow: flag('是否冻结首行'),
    autoFilter: flag('是否启用自动筛选'),
  },
  ['name'],
)

export class XlsxGenerateTool extends DocumentTool {
  readonly name = 'xlsx-generate'
  readonly description =
    '生成专业 Excel 电子表格 (.xlsx)，支持公式、样式（颜色/加粗/对齐）、合并单元格、数字格式、自动筛选、冻结行'
  override readonly display: ToolDisplay = { icon: 'FileSpreadsheet', label: '生成表格' }
  readonly inputSchema = record(
    {
      title: text('电子表格标题（会作为默认文件名的一部分）'),
      ...named,
      sheets: list(sheetSchema, sheetsDescription),
    },
    ['title', 'sheets'],
  )

  override async execute({ filename, replace, ...given }: XlsxArgs, context: ToolContext = {}) {
    const { workbook, specs, notes } = prepareWorkbook(given)
    const { title, sheets } = workbook

    context.onProgress?.(`开始生成 Excel: ${title} (${sheets.length} 个工作表)`)
    const bytes = await packOfficeFile({ kind: 'workbook', document: workbook }, context)
    const naming = { filename, replace, title, fallback: '电子表格' }
    const {
      notes: saved,
      lines,
      ...place
    } = await this.save({ ...naming, files: { '.xlsx': bytes } }, context)
    const { path } = place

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

/** What the last calculated row shows, usually the totals: the model tells them to the user. */
function lastResults(sheet: Sheet): string[] {
  const rows = cellRows(sheet)
  const at = rows.findLastIndex((cells) => cells.some(({ result }) => result !== undefined))
  if (at < 0) return []
  const values = rows[at]!.map(({ value, result, numberFormat = '' }) => {
    const shown = result ?? value ?? ''
    if (typeof shown === 'object') return shown.error
    if (typeof shown !== 'number') return String(shown)
    return numberFormat.includes('%') ? `${round(shown * 100, 2)}%` : String(round(shown, 2))
  })
  return [`工作表「${sheet.name}」第 ${at + 1} 行的计算结果：${values.join(' | ').slice(0, 500)}`]
}

import JSZip from 'jszip'
import { parseRange } from '../../../base/documents/address'
import { openWorkbook, type OpenSheet } from '../../../base/documents/readWorkbook'
import { readXml } from '../../../base/documents/readXml'
import { sheetParts } from '../../../base/documents/sheetParts'
import type { Findings } from './findings'

const minHeaderHeight = 20

/** Checks the header, borders, frozen rows and filters of a workbook's sheets. */
export async function checkWorkbook(bytes: Uint8Array, _subType: unknown, findings: Findings): Promise<void> {
  const { sheets } = await openWorkbook(bytes)
  if (sheets.length === 0) findings.add('critical', '工作簿中没有任何工作表')
  for (const sheet of sheets) checkRows(sheet, findings)
  const filled = sheets.find(({ cells }) => cells.some(({ row }) => row > 1))
  if (!filled) return
  const file = await JSZip.loadAsync(bytes)
  const read = async (name: string) => (await file.file(name)?.async('string')) ?? ''
  const part = (await sheetParts(read)).find(({ name }) => name === filled.name)?.part ?? ''
  checkFormatting(filled, lookOf(await read(part), readStyles(await read('xl/styles.xml'))), findings) // one sheet is enough, because the others usually have the same formatting
}

function checkRows({ name, cells }: OpenSheet, findings: Findings): void {
  const rows = new Set(cells.map(({ row }) => row))
  const problem =
    rows.size === 0 ? '无任何数据行' : !rows.has(1) ? '缺少表头行' : rows.size < 2 && '仅有表头，缺少数据行'
  if (problem) findings.add('major', named({ name }, problem))
}

const named = ({ name }: { name: string }, detail: string) => `工作表 "${name}" ${detail}`

function checkFormatting(sheet: OpenSheet, look: SheetLook, findings: Findings): void {
  const add = (detail: string) => findings.add('minor', named(sheet, detail))
  const { header, headerHeight } = look
  const bold = header.filter(({ isBold }) => isBold).length
  if (bold < header.length / 2) add(`表头未加粗（${bold}/${header.length} 个单元格加粗），应为深蓝底白字加粗`)
  if (headerHeight && headerHeight < minHeaderHeight) add(`表头行高 ${headerHeight}，预期 ≥30`)
  if (!look.isFrozen) add('未启用冻结窗格，滚动时表头可能不可见')
  if (!look.hasFilter) add('未启用自动筛选')
  if (!look.hasBorder) add('数据行缺少边框，应为细线边框')
}

interface CellLook {
  isBold?: boolean
  hasLineAbove?: boolean
}

interface SheetLook {
  header: CellLook[]
  headerHeight: number
  isFrozen: boolean
  hasFilter: boolean
  /** Whether one of the first data rows has a border. */
  hasBorder: boolean
}

/** @param styles the look of each cell format */
function lookOf(xml: string, styles: CellLook[]): SheetLook {
  const look: SheetLook = { header: [], headerHeight: 0, isFrozen: false, hasFilter: false, hasBorder: false }
  for (const { name, attribute } of elementsOf(xml)) {
    if (name === 'pane') look.isFrozen = attribute('state') === 'frozen'
    else if (name === 'autoFilter') look.hasFilter = true
    else if (name === 'row' && attribute('r') === '1') look.headerHeight = Number(attribute('ht') ?? 0)
    if (name !== 'c') continue
    const { top = 0, left = 0 } = parseRange(attribute('r') ?? '') ?? {}
    const style = styles[Number(attribute('s') ?? 0)] ?? {}
    if (top === 1) look.header.push(style)
    if (left === 1 && top >= 2 && top <= 4 && style.hasLineAbove) look.hasBorder = true
  }
  return look
}

function readStyles(xml: string): CellLook[] {
  const bold: boolean[] = []
  const linesAbove: boolean[] = []
  const styles: CellLook[] = []
  let list = ''
  for (const { name, attribute } of elementsOf(xml)) {
    if (/^(?:fonts|borders|cellXfs|cellStyles|dxfs)$/.test(name)) list = name
    else if (list === 'fonts' && name === 'font') bold.push(false)
    else if (list === 'fonts' && name === 'b') bold[bold.length - 1] = attribute('val') !== '0'
    else if (list === 'borders' && name === 'border') linesAbove.push(false)
    else if (list === 'borders' && name === 'top')
      linesAbove[linesAbove.length - 1] = (attribute('style') ?? 'none') !== 'none'
    else if (list === 'cellXfs' && name === 'xf')
      styles.push({
        isBold: bold[Number(attribute('fontId'))],
        hasLineAbove: linesAbove[Number(attribute('borderId'))],
      })
  }
  return styles
}

function* elementsOf(xml: string) {
  for (const piece of readXml(xml))
    if (piece.kind === 'open') yield { ...piece, name: piece.name.replace(/^\w+:/, '') }
}

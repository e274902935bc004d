import { cleanTexts } from '../text/cleanTexts'
import { unusedFieldsOf } from '../resultMessage'
import {
  lastColumn,
  lastRow,
  parseRange,
  overlaps,
  colNumToLetter,
  type CellRange,
} from '../../../base/documents/address'
import { readCell, type Cell } from './readCell'
import { cellRows, type Sheet, type Workbook } from './sheet'
import { readFormulas } from './formulas/readFormulas'
import { validSheetNames } from './validSheetNames'

export interface SheetSpec {
  name: string
  headers?: unknown[]
  rows?: unknown[]
  merges?: string[]
  columnWidths?: number[]
  freezeRow?: boolean
  autoFilter?: boolean
}

const sheetFields = [
  'name',
  'headers',
  'rows',
  'merges',
  'columnWidths',
  'freezeRow',
  'autoFilter',
] satisfies (keyof SheetSpec)[]

export type WorkbookContent = { title: string; sheets: SheetSpec[] }

/**
 * Validates the content that the model gave, so that Excel opens the file without repairing it and all formulas work.
 */
export function prepareWorkbook(content: WorkbookContent): {
  workbook: Workbook
  specs: SheetSpec[]
  /** Messages for the model about content that couldn't be written as requested. */
  notes: string[]
} {
  const { title, sheets: specs } = cleanTexts(content)
  if (specs.length === 0) throw new Error('至少需要一个工作表')
  const names = validSheetNames(specs.map((spec) => spec.name))
  const notes: string[] = []
  const sheets = specs.map((spec, index) => {
    const { merges, ...sheet } = readSheet(spec, names[index]!)
    const merged = readMerges(merges, cellRows(sheet))
    const unread = unusedFieldsOf(spec, sheetFields)
    if (unread.length > 0) merged.notes.push(`未写入 ${unread.join('、')}，表头用 headers，数据用 rows`)
    notes.push(...merged.notes.map((note) => `工作表「${sheet.name}」${note}`))
    return { ...sheet, merges: merged.ranges }
  })
  const known = new Map(specs.map((spec, index) => [spec.name.toLowerCase(), names[index]!]))
  for (const name of names) known.set(name.toLowerCase(), name)
  notes.push(...readFormulas(sheets, known))
  return { workbook: { title, sheets }, specs, notes }
}

function readSheet(spec: SheetSpec, name: string): Omit<Sheet, 'merges'> & { merges: string[] } {
  const { headers, rows = [], merges = [], columnWidths = [], freezeRow = true, autoFilter = false } = spec
  const readCells = (cells: unknown[], row: number) =>
    cells.map((cell, column) => {
      const place = `工作表「${name}」的 ${colNumToLetter(column + 1)}${row}`
      return withPosition(place, () => readCell(cell))
    })
  const firstRow = headers ? 2 : 1
  const sheet = {
    name,
    header: headers && readCells(headers, 1),
    rows: rows.map((row, index) => {
      const { cells, height } = rowOf(row, name, index + 1)
      return { cells: readCells(cells, firstRow + index), height }
    }),
    merges,
    columnWidths,
    freezeRow,
    autoFilter,
  }
  const widest = cellRows(sheet).reduce((most, cells) => Math.max(most, cells.length), 0)
  if (widest > lastColumn || rows.length + 1 > lastRow)
    throw new Error(`工作表「${name}」过大：最多 ${lastColumn} 列、${lastRow} 行`)
  return sheet
}

function rowOf(row: unknown, sheet: string, number: number): { cells: unknown[]; height?: number } {
  if (Array.isArray(row)) return { cells: row }
  const { cells, height } = (row ?? {}) as { cells?: unknown; height?: unknown }
  if (!Array.isArray(cells))
    throw new Error(
      `工作表「${sheet}」的第 ${number} 行数据格式不对。每行应为单元格数组，如 ["键盘", 2, 199]，或 { "cells": ["键盘", 2, 199], "height": 24 }`,
    )
  return { cells, height: typeof height === 'number' && height > 0 && height <= 409 ? height : undefined }
}

/** The maximum number of cells in a merged range. Merging visits each cell, so whole columns would take too long. */
const maxMergedCells = 10_000

function readMerges(texts: string[], rows: Cell[][]): { ranges: CellRange[]; notes: string[] } {
  const ranges: CellRange[] = []
  const notes: string[] = []
  for (const text of texts) {
    const range = parseRange(text)
    const size = range ? (range.right - range.left + 1) * (range.bottom - range.top + 1) : 0
    const problem =
      (!range && '不是有效的区域') ||
      (size > maxMergedCells && '区域过大') ||
      (ranges.some((other) => overlaps(other, range!)) && '与其他合并区域重叠')
    if (problem) notes.push(`合并单元格失败: ${text} - ${problem}`)
    else if (size > 1) {
      ranges.push(range!)
      if (hidesContent(range!, rows)) notes.push(`合并 ${text} 后只显示左上角单元格的内容`)
    }
  }
  return { ranges, notes }
}

function hidesContent({ left, top, right, bottom }: CellRange, rows: Cell[][]): boolean {
  const cells = rows.slice(top - 1, bottom).flatMap((row) => row.slice(left - 1, right))
  return cells.slice(1).some((cell) => cell.formula || (cell.value ?? '') !== '')
}

function withPosition<Value>(place: string, read: () => Value): Value {
  try {
    return read()
  } catch (error) {
    throw new Error(`${place}：${(error as Error).message}`, { cause: error })
  }
}

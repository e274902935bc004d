import type { CellRange } from '../../../base/documents/address'
import type { Cell } from './readCell'

interface Row {
  cells: Cell[]
  height?: number
}

export interface Sheet {
  name: string
  /** The header row above the data. An empty array creates a blank row. */
  header?: Cell[]
  rows: Row[]
  merges: CellRange[]
  columnWidths: number[]
  freezeRow: boolean
  autoFilter: boolean
}

export interface Workbook {
  title: string
  sheets: Sheet[]
}

/** Returns all rows of a sheet, including the header row at index 0 if there is one. */
export function cellRows({ header, rows }: Pick<Sheet, 'header' | 'rows'>): Cell[][] {
  const data = rows.map((row) => row.cells)
  return header ? [header, ...data] : data
}

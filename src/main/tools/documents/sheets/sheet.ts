import type { CellRange } from './address'
import type { Cell } from './readCell'

interface Row {
  cells: Cell[]
  height?: number
}

export interface Sheet {
  name: string
  /** The row above the data; an empty one stays blank. */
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

/** All cells as they will lie in the sheet, the first row at index 0. */
export function cellRows({ header, rows }: Pick<Sheet, 'header' | 'rows'>): Cell[][] {
  const data = rows.map((row) => row.cells)
  return header ? [header, ...data] : data
}

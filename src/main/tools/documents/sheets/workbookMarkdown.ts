/*
 * Renders sheets as Markdown: a heading, a padded table and a line of merged ranges for each
 * sheet. Headers and rows are converted to display strings first, because the column widths are
 * measured on them.
 */
import type { SheetSpec } from './prepareWorkbook'

/** Returns the sheets that the model gave as Markdown tables. */
export function workbookMarkdown(title: string, sheets: SheetSpec[]): string {
  return [`# ${title}`, '', ...sheets.flatMap(sheetLines)].join('\n')
}

function sheetLines({ name, headers, rows = [], merges = [] }: SheetSpec): string[] {
  const table = [...(headers ? [headers] : []), ...rows.map(cellsOf)].map((row) => row.map(cellDisplayValue))
  // Without headers, the first data row takes the place above the dashes.
  const [first] = table
  // Covers the longest row, so a width exists for every cell. The minimum of 3 keeps at least
  // three dashes per column.
  const widths = Array.from({ length: Math.max(0, ...table.map((row) => row.length)) }, (_, column) =>
    Math.max(3, ...table.map((row) => row[column]?.length ?? 0)),
  )
  const line = (cells: string[]) =>
    `| ${cells.map((cell, column) => cell.padEnd(widths[column]!)).join(' | ')} |`
  return [
    `## ${name}`,
    '',
    ...(first ? [line(first), line(first.map((_, column) => '-'.repeat(widths[column]!)))] : []),
    ...table.slice(1).map(line),
    ...(merges.length > 0 ? ['', `_合并单元格: ${merges.join(', ')}_`] : []),
    '',
  ]
}

function cellsOf(row: unknown): unknown[] {
  return Array.isArray(row) ? row : (row as { cells: unknown[] }).cells
}

/**
 * A formula wins over its value: `SUM(A1)` and `=SUM(A1)` both give `=SUM(A1)`.
 */
function cellDisplayValue(cell: unknown): string {
  if (typeof cell !== 'object' || cell === null) return String(cell ?? '')
  const { formula, value } = cell as { formula?: string; value?: unknown }
  return formula ? `=${formula.replace(/^=/, '')}` : String(value ?? '')
}

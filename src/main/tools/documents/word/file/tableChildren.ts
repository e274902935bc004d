import {
  AlignmentType,
  BorderStyle,
  Paragraph,
  Table,
  TableCell,
  TableLayoutType,
  TableRow,
  VerticalAlignTable,
  WidthType,
  type FileChild,
} from 'docx'
import { columnShares } from '../../columnShares'
import type { InlineRun } from '../../text/textMarks'
import { textWidth } from '../../text/textWidth'
import type { TableBlock } from '../structure/toBlocks'
import { textRuns } from './textRuns'
import { fontOf, pageTextWidth, type WordFormat } from '../wordFormat'

const alignments = {
  left: AlignmentType.LEFT,
  center: AlignmentType.CENTER,
  right: AlignmentType.RIGHT,
}

/** Between a cell's text and its sides, in twentieths of a point. */
export const cellMargin = 110

const line = { style: BorderStyle.SINGLE, size: 4, color: '8EA4BC' }

/** A table of so many rows moves to the next page as a whole. */
const mostRowsTogether = 12

export function tableChildren(
  { columns, header, rows, alignment }: TableBlock,
  format: WordFormat,
): FileChild[] {
  const look = { font: fontOf(format, format.bodyFont), size: format.bodySize }
  const shares = sharesOf([header, ...rows], columns, format)
  const cell = (runs: InlineRun[], column: number, isHeader: boolean, keepNext: boolean) =>
    new TableCell({
      width: { size: 100 * shares[column]!, type: WidthType.PERCENTAGE },
      verticalAlign: VerticalAlignTable.CENTER,
      shading: isHeader ? { type: 'clear', color: 'auto', fill: 'DCE6F0' } : undefined,
      children: [
        new Paragraph({
          alignment: isHeader ? AlignmentType.CENTER : alignments[alignment[column] ?? 'left'],
          keepNext: keepNext || undefined,
          spacing: { after: 0 },
          children: textRuns(runs, { ...look, bold: isHeader }),
        }),
      ],
    })
  const headerRow = new TableRow({
    tableHeader: true,
    cantSplit: true,
    children: header.map((runs, column) => cell(runs, column, true, true)),
  })
  const bodyRows = rows.map((row, index) => {
    const keepNext = rows.length <= mostRowsTogether && index < rows.length - 1
    return new TableRow({
      cantSplit: true,
      children: row.map((runs, column) => cell(runs, column, false, keepNext)),
    })
  })
  return [
    new Table({
      width: { size: 100, type: WidthType.PERCENTAGE },
      layout: TableLayoutType.FIXED,
      // Some programs go by these alone.
      columnWidths: shares.map((share) => Math.floor(pageTextWidth(format) * share)),
      margins: { top: 60, bottom: 60, left: cellMargin, right: cellMargin },
      borders: {
        top: line,
        bottom: line,
        left: line,
        right: line,
        insideHorizontal: line,
        insideVertical: line,
      },
      rows: header.length > 0 ? [headerRow, ...bodyRows] : bodyRows,
    }),
    new Paragraph({ spacing: { after: 160 } }),
  ]
}

function sharesOf(rows: InlineRun[][][], columns: number, format: WordFormat): number[] {
  const character = format.bodySize * 10
  const padding = (2 * cellMargin) / character + 0.5
  const needs = Array.from({ length: columns }, () => padding)
  for (const row of rows)
    for (const [column, runs] of row.entries())
      needs[column] = Math.max(needs[column]!, longestLine(runs) + padding)
  return columnShares(needs, pageTextWidth(format) / character)
}

function longestLine(runs: InlineRun[]): number {
  const text = runs.map((run) => run.text).join('')
  return Math.max(...text.split('\n').map((line) => textWidth(line)))
}

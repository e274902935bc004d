/*
 * Turns a parsed table block into a Word table followed by an empty spacer paragraph. Header and
 * body cells go through one builder, which gets only the differences in alignment, shading, weight
 * and page behaviour. Rows never split across pages, and the keep-with-next flags decide whether
 * neighbouring rows may part at a page break.
 */
import type { InlineRun } from '../textMarks'
import {
  AlignmentType,
  BorderStyle,
  Paragraph,
  Table,
  TableCell,
  TableRow,
  VerticalAlignTable,
  WidthType,
  type FileChild,
} from 'docx'
import type { TableBlock } from './blocks'
import type { ColumnAlignment } from './section'
import { textRuns } from './textRuns'
import { fontOf, textWidth, type WordFormat } from './wordFormat'

const alignments = {
  left: AlignmentType.LEFT,
  center: AlignmentType.CENTER,
  right: AlignmentType.RIGHT,
}
interface CellLook {
  align?: ColumnAlignment
  isHeader?: boolean
  /** Whether the row stays on a page with the next one. */
  keepNext?: boolean
}

const line = { style: BorderStyle.SINGLE, size: 4, color: '8EA4BC' }

/** A table of so many rows moves to the next page as a whole. */
const mostRowsTogether = 12

export function tableChildren(
  { columns, header, rows, alignment }: TableBlock,
  format: WordFormat,
): FileChild[] {
  const look = { font: fontOf(format, format.bodyFont), size: format.bodySize }
  // `keepNext` falls back to `isHeader`, so a header row stays with the first body row. A column
  // without an alignment arrives as undefined and becomes left-aligned.
  const cell = (runs: InlineRun[], { align = 'left', isHeader = false, keepNext = isHeader }: CellLook) =>
    new TableCell({
      width: { size: 100 / columns, type: WidthType.PERCENTAGE },
      verticalAlign: VerticalAlignTable.CENTER,
      shading: isHeader ? { type: 'clear', color: 'auto', fill: 'DCE6F0' } : undefined,
      children: [
        new Paragraph({
          alignment: alignments[align],
          keepNext: keepNext || undefined,
          spacing: { after: 0 },
          children: textRuns(runs, { ...look, bold: isHeader }),
        }),
      ],
    })
  const headerRow = new TableRow({
    tableHeader: true,
    cantSplit: true,
    children: header.map((runs) => cell(runs, { align: 'center', isHeader: true })),
  })
  const bodyRows = rows.map((row, index) => {
    // With 12 rows, indexes 0 to 10 hold on to the next row and 11 lets go, so the table isn't
    // tied to what follows. With 13, no body row holds on.
    const keepNext = rows.length <= mostRowsTogether && index < rows.length - 1
    return new TableRow({
      cantSplit: true,
      children: row.map((runs, column) => cell(runs, { align: alignment[column], keepNext })),
    })
  })
  // The trailing paragraph also keeps two consecutive tables apart, which Word would otherwise
  // join.
  return [
    new Table({
      width: { size: 100, type: WidthType.PERCENTAGE },
      // Some programs go by these alone.
      columnWidths: Array.from({ length: columns }, () => Math.floor(textWidth(format) / columns)),
      margins: { top: 60, bottom: 60, left: 110, right: 110 },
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

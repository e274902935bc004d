/*
 * Turns a table block and its computed fit into docx tables, one for each group of columns in the
 * fit. Each table is followed by an empty paragraph that sets it off from what comes next. The fit
 * supplies the font size, column indexes and widths, so the only thing measured here is whether a
 * cell's text will wrap. A table without a header that mentions a signature or seal gets no
 * borders and roomier cells.
 */
import {
  AlignmentType,
  BorderStyle,
  LineRuleType,
  Paragraph,
  Table,
  TableCell,
  TableLayoutType,
  TableRow,
  VerticalAlignTable,
  WidthType,
  type FileChild,
} from 'docx'
import type { InlineRun } from '../../text/textMarks'
import { textWidth } from '../../text/textWidth'
import type { TableBlock } from '../structure/toBlocks'
import { fontOf, type WordFormat } from '../wordFormat'
import { cellMargin, type TableFit, type TablePart } from './fitTable'
import { twipsInPixel } from './imageParagraphs'
import { textRuns } from './textRuns'

const alignments = {
  left: AlignmentType.LEFT,
  center: AlignmentType.CENTER,
  right: AlignmentType.RIGHT,
}

const line = { style: BorderStyle.SINGLE, size: 4, color: '8EA4BC' }
const none = { style: BorderStyle.NONE, size: 0, color: 'auto' }

/** Tables with at most this many rows aren't split across pages. */
const maxUnsplitRows = 12

/** Returns the Word elements of a table, as several tables if it is too wide for a page. */
export function tableChildren(table: TableBlock, fit: TableFit, format: WordFormat): FileChild[] {
  // The exact line height makes the gap 12 points (240 twentieths), or 3 points if the table must
  // stay with the next block. In that case the gap needs keepNext as well, or the chain from the
  // last row would end there.
  return fit.parts.flatMap((part) => [
    writeTable(table, part, fit.size, format),
    new Paragraph({
      spacing: { line: table.keepsNext ? 60 : 240, lineRule: LineRuleType.EXACT },
      keepNext: table.keepsNext,
    }),
  ])
}

function writeTable(
  { header, rows, alignment, keepsNext }: TableBlock,
  { columns, widths }: TablePart,
  size: number,
  format: WordFormat,
): Table {
  const look = { font: fontOf(format, format.bodyFont), size }
  const isForSigning = hasSignatureFields({ header, rows })
  // The place counts within this part, while columns[place] is the index in the whole table. For
  // columns [0, 3], place 1 takes its width from widths[1] but its alignment from alignment[3].
  const cell = (runs: InlineRun[], place: number, isHeader: boolean, keepNext: boolean) =>
    new TableCell({
      width: { size: widths[place]!, type: WidthType.DXA },
      verticalAlign: VerticalAlignTable.CENTER,
      shading: isHeader ? { type: 'clear', color: 'auto', fill: 'DCE6F0' } : undefined,
      children: [
        new Paragraph({
          alignment: isHeader ? AlignmentType.CENTER : alignments[alignment[columns[place]!] ?? 'left'],
          keepNext: keepNext || undefined,
          spacing: isForSigning ? { before: 160, after: 160 } : { after: 0 },
          children: textRuns(runs, look, {
            isHeader,
            keepsNumbers: wraps(runs, widths[place]!, size),
            maxPictureWidth: (widths[place]! - 2 * cellMargin(size)) / twipsInPixel,
          }),
        }),
      ],
    })
  // A row with fewer cells than columns is filled up with empty cells, so that it matches
  // columnWidths.
  const row = (cells: InlineRun[][], isHeader: boolean, keepNext: boolean) =>
    new TableRow({
      tableHeader: isHeader || undefined,
      cantSplit: true,
      children: columns.map((column, place) => cell(cells[column] ?? [], place, isHeader, keepNext)),
    })
  // Word ties a row to the next one through keepNext on its paragraphs. With 12 rows, the first 11
  // are tied to their successors, and the last only if the table keeps with the next block. With
  // 13 rows, only the header is tied to the row below it.
  const staysTogether = rows.length <= maxUnsplitRows
  const border = isForSigning ? none : line
  return new Table({
    width: { size: widths.reduce((sum, width) => sum + width, 0), type: WidthType.DXA },
    layout: TableLayoutType.FIXED,
    columnWidths: widths, // some programs ignore the widths of the cells
    margins: { top: 60, bottom: 60, left: cellMargin(size), right: cellMargin(size) },
    borders: {
      top: border,
      bottom: border,
      left: border,
      right: border,
      insideHorizontal: border,
      insideVertical: border,
    },
    rows: [
      ...(header.length > 0 ? [row(header, true, true)] : []),
      ...rows.map((cells, index) =>
        row(cells, false, staysTogether && (index < rows.length - 1 || keepsNext === true)),
      ),
    ],
  })
}

/** Whether the table has fields for signatures, which are written without borders. */
function hasSignatureFields({ header, rows }: Pick<TableBlock, 'header' | 'rows'>): boolean {
  // The runs are joined first because formatting can split a word, such as a bold 签 before a plain
  // 字.
  const asksForSignature = (runs: InlineRun[]) =>
    /(?:签字|签名|签章|盖章|signature|signed)/i.test(runs.map((run) => run.text).join(''))
  return header.length === 0 && rows.flat().some(asksForSignature)
}

/**
 * Whether the text is wider than the inside of its cell. The size is in half-points, so an em is
 * size * 10 twentieths of a point: at size 21, a text of 10 ems takes 2100.
 */
function wraps(runs: InlineRun[], width: number, size: number): boolean {
  const text = runs.map((run) => run.text).join('')
  return textWidth(text) * size * 10 > width - 2 * cellMargin(size)
}

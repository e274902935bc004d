import { markdownTable } from './markdownTable'
import type { Block, Cell, Paragraph, Row, Table } from './readBlocks'

/** A line of an office document as it is read, and what of the document it shows. */
export interface ShownLine {
  text: string
  /** What stands before the text only here: the # of a heading, a number that Word counts. */
  prefix: string
  /** Nothing for what the document itself doesn't hold. */
  source?: ShownText | ShownRow
  /** The entries of the table of contents, which one line stands for. */
  contents?: Paragraph[]
  /** The part of the file in which it stands. */
  part: string
}

/** A part of a paragraph's text. */
export interface ShownText {
  paragraph: Paragraph
  from: number
  to: number
}

export interface ShownRow {
  row: Row
  table: Table
  /** What stands in each column. Where one cell fills several, the others have nothing. */
  columns: (ShownCell | undefined)[]
}

export interface ShownCell {
  cell: Cell
  lines: ShownLine[]
}

/** Lines that belong together: a paragraph or a table. */
export type ShownBlock = ShownLine[]

export interface Showing {
  part: string
  /** What stands before a paragraph's text. To be called for each in its order, since some are counted. */
  prefixOf(paragraph: Paragraph): string
}

/** Paragraphs and tables as Markdown, without empty ones. */
export function showBlocks(blocks: readonly Block[], showing: Showing): ShownBlock[] {
  const shown: ShownBlock[] = []
  let contents: Paragraph[] | undefined
  for (const block of blocks) {
    if (block.kind === 'paragraph' && block.isContents) {
      if (!contents)
        shown.push([{ text: '[目录]', prefix: '', part: showing.part, contents: (contents = []) }])
      contents.push(block)
      continue
    }
    const lines = showBlock(block, showing)
    if (lines.length > 0) {
      shown.push(lines)
      contents = undefined
    }
  }
  return shown
}

export const textOfBlocks = (blocks: readonly ShownBlock[]): string =>
  blocks.map((lines) => lines.map(({ text }) => text).join('\n')).join('\n\n')

function showBlock(block: Block, showing: Showing): ShownBlock {
  const { part } = showing
  if (block.kind === 'mark') return [{ text: block.text, prefix: '', part }]
  if (block.kind === 'paragraph') return showParagraph(block, showing)
  const rows = block.rows.map((row): ShownRow => {
    const columns = row.cells.flatMap((cell) => [
      { cell, lines: showBlocks(cell.blocks, showing).flat() },
      ...new Array<undefined>(cell.columns - 1).fill(undefined),
    ])
    return { row, table: block, columns }
  })
  const texts = rows.map(({ columns }) =>
    columns.map((cell) => cell?.lines.map(({ text }) => text).join('\n') ?? ''),
  )
  if (!texts.flat().some(Boolean)) return []
  const [head = '', rule = '', ...others] = markdownTable(texts).split('\n')
  const lines: ShownLine[] = rows.map((source, index) => ({
    text: (index === 0 ? head : others[index - 1]) ?? '',
    prefix: '',
    source,
    part,
  }))
  return lines.toSpliced(1, 0, { text: rule, prefix: '', part })
}

/** A paragraph with line breaks has several lines, but for a heading. */
function showParagraph(paragraph: Paragraph, { part, prefixOf }: Showing): ShownBlock {
  const { text } = paragraph
  if (!text.trim()) return []
  const prefix = prefixOf(paragraph)
  const begin = text.length - text.trimStart().length
  const end = Math.max(begin, text.trimEnd().length)
  const isHeading = /^#+ /.test(prefix)
  const parts = isHeading
    ? [text.slice(begin, end).replaceAll('\n', ' ')]
    : text.slice(begin, end).split('\n')
  let from = begin
  return parts.map((line, index) => {
    const source = { paragraph, from, to: from + line.length }
    from += line.length + 1
    const before = index === 0 ? prefix : ''
    return { text: before + line, prefix: before, source, part }
  })
}

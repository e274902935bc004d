import { markdownTable } from './markdownTable'
import type { Block, Cell, Paragraph, Row, Table } from './readBlocks'

/** A line of an office document as it is shown to a model, and the part of the document that it comes from. */
export interface ShownLine {
  text: string
  /** Text that is not in the document: the "#" of a heading, or a number that Word computes. */
  prefix: string
  /** Undefined if the line is not in the document, such as the rule below a table's header. */
  source?: ShownText | ShownRow
  /** The entries of the table of contents, which are shown as one line. */
  contents?: Paragraph[]
  /** The part of the file that contains the line. */
  part: string
}

/** A range of a paragraph's text. */
export interface ShownText {
  paragraph: Paragraph
  from: number
  to: number
}

export interface ShownRow {
  row: Row
  table: Table
  /** The cell in each column. If a cell spans several columns, the others are undefined. */
  columns: (ShownCell | undefined)[]
}

interface ShownCell {
  cell: Cell
  lines: ShownLine[]
}

/** The lines of one paragraph or table. */
export type ShownBlock = ShownLine[]

interface ShowOptions {
  part: string
  /** Returns the prefix of a paragraph. Must be called once for each paragraph in order, because some are numbered. */
  prefixOf(paragraph: Paragraph): string
}

/** Converts paragraphs and tables to Markdown lines. Leaves out empty ones. */
export function showBlocks(blocks: readonly Block[], showing: ShowOptions): ShownBlock[] {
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

function showBlock(block: Block, showing: ShowOptions): ShownBlock {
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

/** Returns one line for each line break in a paragraph; a heading always stays on one line. */
function showParagraph(paragraph: Paragraph, { part, prefixOf }: ShowOptions): ShownBlock {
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

import { areAmounts } from '../../text/areAmounts'
import { parseInlineRuns, splitListMark, type InlineRun } from '../../text/textMarks'
import { isBackMatterTitle, plainTitle } from './headingTitles'
import { columnCount, type ColumnAlignment, type DocxSection } from '../section'

export interface ListItem {
  /** How deep it lies below the list's first items. */
  depth: number
  /** The item's own number, such as "2." or "（一）", which stands in place of a bullet. */
  mark?: string
  runs: InlineRun[]
}

export interface TableBlock {
  type: 'table'
  columns: number
  header: InlineRun[][]
  rows: InlineRun[][][]
  alignment: ColumnAlignment[]
}

/** A section with its texts taken apart, as the Word file and its preview show it. */
export type Block =
  | { type: 'heading'; level: number; title: string; runs: InlineRun[] }
  | { type: 'paragraph'; runs: InlineRun[]; link?: string }
  | { type: 'list'; items: ListItem[] }
  | TableBlock
  | { type: 'code'; code: string; language: string }
  | { type: 'image'; caption: string; source: string }
  | { type: 'quote'; runs: InlineRun[] }
  | { type: 'divider' }

/** Takes the sections in their final order and numbering. */
export function toBlocks(sections: DocxSection[]): Block[] {
  const backMatter = sections.findIndex(
    ({ type, level, text = '' }) =>
      type === 'heading' && (level || 1) === 1 && isBackMatterTitle(plainTitle(text)),
  )
  return sections.flatMap((section, index) => toBlock(section, backMatter >= 0 && index >= backMatter))
}

function toBlock(section: DocxSection, isBackMatter: boolean): Block | Block[] {
  const { type, text = '' } = section
  switch (type) {
    case 'heading': {
      const title = isBackMatter ? plainTitle(text) : text
      return { type, level: section.level || 1, title, runs: runsOf(title, section.runs) }
    }
    case 'paragraph':
      // A line break in a justified paragraph would stretch the line before it.
      return splitLines(paragraphRuns(section)).map((runs) => ({ type, runs, link: safeLink(section.url) }))
    case 'list-item':
      return { type: 'list', items: listItems(section) }
    case 'table':
      return tableBlock(section)
    case 'code-block':
      return { type: 'code', code: text, language: section.language ?? '' }
    case 'image':
      return { type, caption: text || '图片', source: section.imageData || section.url || '' }
    case 'quote':
      return { type, runs: runsOf(text, section.runs) }
    case 'divider':
      return { type }
  }
}

function runsOf(text: string, prepared: InlineRun[] | undefined): InlineRun[] {
  return prepared?.length ? prepared : parseInlineRuns(text)
}

function paragraphRuns({ text = '', runs, bold, italic }: DocxSection): InlineRun[] {
  if (runs?.length) return runs
  return parseInlineRuns(text).map((run) => ({
    ...run,
    bold: run.bold || bold,
    italic: run.italic || italic,
  }))
}

/** The runs of each line of a paragraph. */
function splitLines(runs: InlineRun[]): InlineRun[][] {
  const lines: InlineRun[][] = [[]]
  for (const run of runs)
    for (const [index, text] of run.text.split('\n').entries()) {
      if (index > 0) lines.push([])
      lines.at(-1)!.push({ ...run, text })
    }
  return lines
}

function listItems({ items = [], itemFormats = [] }: DocxSection): ListItem[] {
  return items.map((item, index) => {
    const text = item.trimStart()
    const depth = Math.min(8, Math.floor((item.length - text.length) / 2))
    if (itemFormats[index]?.length) return { depth, runs: itemFormats[index] }
    const { mark, text: content } = splitListMark(text)
    return { depth, mark, runs: parseInlineRuns(content) }
  })
}

function tableBlock(section: DocxSection): TableBlock {
  const { headers = [], rows = [], headerFormats = [], rowFormats = [] } = section
  const columns = columnCount({ headers, rows })
  const usual = (column: number) =>
    column > 0 && areAmounts(rows.map((row) => row[column] ?? '')) ? 'right' : 'left'
  const cells = (texts: string[], formats: InlineRun[][] = []) =>
    Array.from({ length: columns }, (_, column) => runsOf(texts[column] ?? '', formats[column]))
  return {
    type: 'table',
    columns,
    header: headers.length > 0 ? cells(headers, headerFormats) : [],
    rows: rows.map((row, index) => cells(row, rowFormats[index])),
    alignment: Array.from({ length: columns }, (_, column) => section.alignment?.[column] ?? usual(column)),
  }
}

/** Office programs refuse a file with a longer address. */
const longestLink = 2000

/** Only links to the web and to mail; an address that no program can read would break the file. */
function safeLink(address: string | undefined): string | undefined {
  if (!address || !/^(?:https?|mailto):/i.test(address.trim()) || !URL.canParse(address)) return undefined
  const { href } = new URL(address)
  return href.length <= longestLink ? href : undefined
}

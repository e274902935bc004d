import { areAmounts } from '../../text/areAmounts'
import { parseInlineRuns, safeLink, splitListMark, type InlineRun } from '../../text/textMarks'
import { columnCount, type ColumnAlignment, type DocxSection } from '../section'
import { isReferencesTitle, plainTitle } from './headingTitles'
import { withRoles, type ParagraphRole } from './paragraphRoles'

export interface ListItem {
  /** The nesting level of the item, starting at 0. */
  depth: number
  /** The item's own number, such as "2." or "（一）", which replaces the bullet. */
  mark?: string
  runs: InlineRun[]
}

export interface TableBlock {
  type: 'table'
  columns: number
  header: InlineRun[][]
  rows: InlineRun[][][]
  alignment: ColumnAlignment[]
  /** Whether the table has its caption below, so that both must be on the same page. */
  keepsNext?: boolean
}

/** A section with its texts split into formatted runs, for the Word file and its preview. */
export type Block =
  | { type: 'heading'; level: number; title: string; runs: InlineRun[] }
  | { type: 'paragraph'; runs: InlineRun[]; link?: string; role?: ParagraphRole }
  | { type: 'list'; items: ListItem[] }
  | TableBlock
  | { type: 'code'; code: string; language: string }
  | { type: 'image'; caption: string; source: string; width?: number }
  | { type: 'quote'; runs: InlineRun[] }
  | { type: 'divider' }

/** Converts sections, which must be in their final order and numbered, to blocks. */
export function toBlocks(sections: DocxSection[], isEnglish = false): Block[] {
  const references = sections.findIndex(
    ({ type, text = '' }) => type === 'heading' && isReferencesTitle(plainTitle(text)),
  )
  const blocks = sections.flatMap((section, index) => {
    const cites = !isEnglish && index < references
    return toBlock(cites ? withCitations(section) : section, isEnglish)
  })
  return withRoles(withTopLevel(blocks))
}

function toBlock(section: DocxSection, isEnglish: boolean): Block | Block[] {
  const { type, text = '' } = section
  switch (type) {
    case 'heading':
      return { type, level: section.level || 1, title: text, runs: runsOf(text, section.runs) }
    case 'paragraph': {
      const runs = paragraphRuns(section)
      // A line break would stretch the line before it in a justified paragraph, so each line becomes its own
      // paragraph. English paragraphs aren't justified.
      const lines = isEnglish ? [runs] : splitLines(runs)
      const link = safeLink(section.url)
      return lines.flatMap((line) => picturesOf(line) ?? { type, runs: line, link })
    }
    case 'list-item':
      return { type: 'list', items: listItems(section) }
    case 'table':
      return tableBlock(section)
    case 'code-block':
      if (section.language === 'math')
        return { type: 'paragraph', runs: [{ text: text.trim(), formula: true }] }
      return { type: 'code', code: text, language: section.language ?? '' }
    case 'image':
      return {
        type,
        caption: text === '图片' ? '' : text,
        source: section.imageData || section.url || '',
        width: section.imageWidth,
      }
    case 'quote':
      return { type, runs: runsOf(text, section.runs) }
    case 'divider':
      return { type }
  }
}

/** Shifts the heading levels so that the highest one is 1, where Word's table of contents and outline begin. */
function withTopLevel(blocks: Block[]): Block[] {
  const levels = blocks.flatMap((block) => (block.type === 'heading' ? [block.level] : []))
  const above = Math.min(...levels) - 1
  if (levels.length === 0 || above === 0) return blocks
  return blocks.map((block) => (block.type === 'heading' ? { ...block, level: block.level - above } : block))
}

/** Formats citations such as "[1]" and "[2,3]" as superscript, as is usual in Chinese texts. */
function withCitations(section: DocxSection): DocxSection {
  const cite = (text: string) =>
    text.replace(/`[^`]*`|\$[^$]*\$|(?<=\S)\[\d{1,3}(?:\s*[,，、\-–~]\s*\d{1,3})*\](?!\()/g, (found) =>
      found.startsWith('[') ? `<sup>${found}</sup>` : found,
    )
  if (section.type !== 'paragraph' && section.type !== 'list-item' && section.type !== 'quote') return section
  return { ...section, text: section.text && cite(section.text), items: section.items?.map(cite) }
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

/** Returns the pictures of a line that contains nothing else. */
function picturesOf(runs: InlineRun[]): Block[] | undefined {
  const filled = runs.filter((run) => run.image || run.text.trim())
  if (filled.length === 0 || !filled.every((run) => run.image)) return undefined
  return filled.map(({ text, image }) => ({ type: 'image', caption: text, source: image! }))
}

/** Splits the runs of a paragraph into lines. */
function splitLines(runs: InlineRun[]): InlineRun[][] {
  const lines: InlineRun[][] = [[]]
  for (const run of runs) {
    const texts = run.formula ? [run.text] : run.text.split('\n')
    for (const [index, text] of texts.entries()) {
      if (index > 0) lines.push([])
      lines.at(-1)!.push({ ...run, text })
    }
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
    column > 0 && areAmounts(rows.map((row) => (row[column] ?? '').replaceAll('*', ''))) ? 'right' : 'left'
  const cells = (texts: string[], formats: InlineRun[][] = []) =>
    Array.from({ length: columns }, (_, column) => runsOf(texts[column] ?? '', formats[column]))
  return {
    type: 'table',
    columns,
    header: headers.length > 0 ? cells(headers, headerFormats) : [],
    rows: rows.map((row, index) => {
      const runs = cells(row, rowFormats[index])
      return isTotal(row) ? runs.map((cell) => cell.map((run) => ({ ...run, bold: true }))) : runs
    }),
    alignment: Array.from({ length: columns }, (_, column) => section.alignment?.[column] ?? usual(column)),
  }
}

function isTotal([name = '']: string[]): boolean {
  return /^(?:合\s*计|总\s*计|total)$/i.test(name.trim())
}

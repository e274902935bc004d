import { markdownToDocxSections } from './markdown/markdownToDocxSections'
import { withoutBullet, type InlineRun } from '../text/textMarks'
import { unusedFieldsOf } from '../resultMessage'

export type ColumnAlignment = 'left' | 'center' | 'right'

export const sectionTypes = [
  'heading',
  'paragraph',
  'list-item',
  'table',
  'code-block',
  'image',
  'quote',
] as const

/** A block of a Word document, as given by a model or by the Markdown converter. */
export interface DocxSection {
  type: (typeof sectionTypes)[number] | 'divider'
  text?: string
  /** The level of a heading, 1 to 6. */
  level?: number
  items?: string[]
  headers?: string[]
  rows?: string[][]
  /** The alignment of a table's columns. */
  alignment?: ColumnAlignment[]
  bold?: boolean
  italic?: boolean
  /** The URL of a paragraph's link or of an image. */
  url?: string
  /** The language of a code block, or "mermaid" for a diagram. */
  language?: string
  /** An image as a data URI. Takes precedence over `url`. */
  imageData?: string
  imageType?: string
  /** The width to show the image at, in pixels, if it differs from its own. */
  imageWidth?: number
  /** Formatted texts, used instead of the plain ones. */
  runs?: InlineRun[]
  itemFormats?: InlineRun[][]
  headerFormats?: InlineRun[][]
  rowFormats?: InlineRun[][][]
}

const formatFields = ['type', 'level', 'bold', 'italic', 'alignment', 'language', 'imageType']

/** The content fields of each section type. */
const contentFields: Record<DocxSection['type'], (keyof DocxSection)[]> = {
  heading: ['text', 'runs'],
  paragraph: ['text', 'runs', 'url'],
  'list-item': ['text', 'items', 'itemFormats'],
  table: ['headers', 'rows', 'headerFormats', 'rowFormats'],
  'code-block': ['text'],
  image: ['text', 'url', 'imageData'],
  quote: ['text', 'runs'],
  divider: [],
}

/** Returns the fields that have content but aren't shown by their section's type. */
export function findUnusedFields(sections: DocxSection[]): string[] {
  return sections.flatMap((section, index) => {
    const { type } = section
    const fields = unusedFieldsOf(section, [...formatFields, ...contentFields[type]])
    return fields.length > 0 ? [`sections[${index}]（${type}）的 ${fields.join('、')}`] : []
  })
}

/** The maximum number of columns in a Word table. */
const maxColumns = 63

/**
 * Validates and normalizes the sections, and removes empty ones except for blank paragraphs. Models can send
 * arguments that the tool's schema doesn't list, so their types are checked here.
 */
export function readSections(sections: DocxSection[]): DocxSection[] {
  const read = sections.map(readSection).flatMap(withMarkdownBlocks)
  if (!read.some(hasContent))
    throw new Error(
      'sections 中没有任何内容：heading、paragraph、quote、code-block 用 text，list-item 用 items，table 用 headers 和 rows。请补全后重新调用。',
    )
  return read.filter((section) => section.type === 'paragraph' || hasContent(section))
}

const blockMarks = /^#{1,6}\s+\S|^(?:`{3}|~{3})|^\|.*\|\s*\n\||^[-*+]\s.*\n[-*+]\s/m

/**
 * Converts Markdown within a paragraph to sections, because models sometimes write whole pages into one paragraph.
 */
function withMarkdownBlocks(section: DocxSection): DocxSection | DocxSection[] {
  const { type, text = '', runs, url } = section
  const isMarkdown = type === 'paragraph' && !runs && !url && blockMarks.test(text)
  return isMarkdown ? markdownToDocxSections(text) : section
}

function readSection(section: DocxSection, index: number): DocxSection {
  const texts = (value: unknown) => (typeof value === 'string' ? value : undefined)
  const common = {
    ...section,
    language: texts(section.language),
    imageData: texts(section.imageData),
    runs: readRuns(section.runs),
  }
  switch (section.type) {
    case 'heading':
      return { ...common, level: headingLevel(section.level), text: section.text?.replace(/^#{1,6}\s+/, '') }
    case 'list-item':
      return {
        ...common,
        items: readItems(section),
        itemFormats: section.text?.trim() ? undefined : readRunLists(section.itemFormats),
      }
    case 'table':
      if (columnCount(section) > maxColumns)
        throw new Error(
          `sections[${index}] 的表格有 ${columnCount(section)} 列，Word 表格最多 ${maxColumns} 列`,
        )
      return {
        ...common,
        alignment: readAlignment(section.alignment),
        headerFormats: readRunLists(section.headerFormats),
        rowFormats: Array.isArray(section.rowFormats)
          ? section.rowFormats.map((row) => readRunLists(row) ?? [])
          : undefined,
      }
    default:
      return common
  }
}

/**
 * Returns the items of a list. Models also put a single item into `text`, or the heading of nested items, and some
 * write the bullets themselves.
 */
function readItems({ text, items = [], itemFormats }: DocxSection): string[] {
  if (text?.trim()) return [text, ...items.map((item) => `  ${item}`)].map(withoutBullet)
  if (itemFormats) return items
  const lines = items.flatMap((item) =>
    item
      .split(/\n(?=\s*[-*•·]\s)/)
      .map((line, index) => (index > 0 && !/^\s/.test(line) ? `  ${line}` : line)),
  )
  return lines.filter((line) => line.trim()).map(withoutBullet)
}

function readRuns(runs: unknown): InlineRun[] | undefined {
  if (!Array.isArray(runs)) return undefined
  const isRun = (run: unknown): run is InlineRun =>
    typeof run === 'object' && run !== null && typeof (run as InlineRun).text === 'string'
  return runs.every(isRun) ? runs : undefined
}

function readAlignment(alignment: unknown): ColumnAlignment[] | undefined {
  if (!Array.isArray(alignment)) return undefined
  return alignment.map((column) => (column === 'center' || column === 'right' ? column : 'left'))
}

function readRunLists(lists: unknown): InlineRun[][] | undefined {
  return Array.isArray(lists) ? lists.map((runs) => readRuns(runs) ?? []) : undefined
}

function hasContent({ type, text, runs, items, ...section }: DocxSection): boolean {
  if (type === 'list-item') return Boolean(items?.length)
  if (type === 'table') return columnCount(section) > 0
  return type === 'divider' || Boolean(text?.trim() || runs?.length || section.imageData || section.url)
}

export function columnCount({ headers = [], rows = [] }: Pick<DocxSection, 'headers' | 'rows'>): number {
  return rows.reduce((most, row) => Math.max(most, row.length), headers.length)
}

function headingLevel(level = 1): number {
  return Math.min(6, Math.max(1, Math.trunc(level) || 1))
}

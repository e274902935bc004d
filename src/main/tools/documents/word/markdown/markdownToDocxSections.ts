import { parseInlineRuns, unescapeMarks } from '../../text/textMarks'
import type { ColumnAlignment, DocxSection } from '../section'

/**
 * Converts Markdown to the sections of a Word document. Accepts any text. Unlike in a web page, each line becomes a
 * line of its own, because office texts rely on that, such as the lines for 甲方 and 乙方 in a contract.
 */
export function markdownToDocxSections(markdown: string): DocxSection[] {
  return new SectionReader(markdown.split('\n')).read()
}

const listItem = /^(?:[-*+]|(\d+[.)]))\s+(.+)$/
const fence = /^(?:(`{3,})([^`]*)|(~{3,})(.*))$/
const rule = /^(?:(?:-\s*){3,}|(?:\*\s*){3,}|={3,})$/

class SectionReader {
  private readonly sections: DocxSection[] = []
  private at = 0

  constructor(private readonly lines: string[]) {}

  read(): DocxSection[] {
    while (this.at < this.lines.length) {
      const section = this.readSection(this.lineAt(this.at))
      if (section && !this.isRepeated(section)) this.sections.push(section)
    }
    return this.sections
  }

  private lineAt(at: number): string {
    return this.lines[at]?.trim() ?? ''
  }

  /** Whether a heading repeats the one before it. Models often write the title twice. */
  private isRepeated({ type, text, level }: DocxSection): boolean {
    const last = this.sections.at(-1)
    return type === 'heading' && last?.type === type && last.text === text && last.level === level
  }

  private readSection(text: string): DocxSection | undefined {
    if (fence.test(text)) return this.readCode(text)
    if (this.startsTable(text)) return this.readTable()
    if (listItem.test(text) && !rule.test(text)) return this.readList()
    const level = this.underlinedLevel(text)
    this.at += level ? 2 : 1
    if (level) return heading(text, level)
    if (rule.test(text)) return { type: 'divider' }
    return text && text !== '>' ? readBlock(text) : undefined
  }

  private readCode(opening: string): DocxSection | undefined {
    const [, backticks, language, tildes, other = ''] = fence.exec(opening)!
    const marks = backticks ?? tildes!
    const closing = new RegExp(`^\\s*${marks[0]}{${marks.length},}\\s*$`)
    const isClosing = (line: string) => closing.test(line)
    const start = this.at + 1
    const found = this.lines.slice(start).findIndex(isClosing)
    const end = found < 0 ? this.lines.length : start + found
    const indent = new RegExp(`^ {0,${indentOf(this.lines[this.at]!)}}`)
    const code = this.lines.slice(start, end).map((line) => line.replace(indent, ''))
    this.at = end + 1
    if (code.length === 0) return undefined
    const [name] = (language ?? other).trim().toLowerCase().split(/\s/)
    return { type: 'code-block', text: withoutLineNumbers(code).join('\n'), language: name || undefined }
  }

  /**
   * Whether a table begins at this line. Without bars at its sides, a table needs a row of dashes, because other
   * texts can contain a bar, too.
   */
  private startsTable(text: string): boolean {
    if (text.startsWith('|')) return true
    const next = this.lineAt(this.at + 1)
    return hasBar(text) && hasBar(next) && isAlignmentRow(tableCells(next))
  }

  private readTable(): DocxSection | undefined {
    const rows: string[][] = []
    const hasSideBars = this.lineAt(this.at).startsWith('|')
    let alignment: ColumnAlignment[] | undefined
    for (; this.at < this.lines.length; this.at++) {
      const text = this.lineAt(this.at)
      const cells = tableCells(text, hasSideBars)
      const isAlignment = !alignment && isAlignmentRow(cells)
      const isRow = text.startsWith('|') || (hasBar(text) && (alignment || isAlignment || rows.length === 0))
      if (!isRow) break
      if (isAlignment) alignment = parseTableAlignment(cells)
      else if (rows.length > 0 || cells.some(Boolean)) rows.push(cells)
    }
    const [headers, ...body] = rows
    return headers && { type: 'table', headers, rows: body, alignment }
  }

  private readList(): DocxSection {
    const items: string[] = []
    const above: { indent: number; depth: number }[] = []
    for (; this.at < this.lines.length; this.at++) {
      const line = this.lines[this.at]!
      const [, number = '', text] = listItem.exec(line.trim()) ?? []
      if (text && !rule.test(line.trim())) {
        const indent = indentOf(line)
        while (above.length > 0 && above.at(-1)!.indent >= indent) above.pop()
        const depth = above.length > 0 ? above.at(-1)!.depth + 1 : Math.floor(indent / 2)
        items.push('  '.repeat(depth) + (number && `${number} `) + processInlineMarkdown(text))
        above.push({ indent, depth })
      } else if (this.continuesItem()) {
        items.push(`${items.pop()!}\n${processInlineMarkdown(this.lineAt(this.at))}`)
      } else break
    }
    return { type: 'list-item', items }
  }

  /**
   * Whether the current line, or the one after a blank line, is indented and so continues the list item before it.
   * Skips the blank line.
   */
  private continuesItem(): boolean {
    const isBlank = !this.lineAt(this.at)
    const at = isBlank ? this.at + 1 : this.at
    const text = this.lineAt(at)
    const isText = text && !/^(?:#{1,6}\s|>|\||!\[)/.test(text) && !listItem.test(text) && !fence.test(text)
    if (!isText || indentOf(this.lines[at]!) < 2) return false
    this.at = at
    return true
  }

  /**
   * Returns the level of a heading that is underlined with `=` or `-`. Dashes below a sentence or several lines are a
   * divider instead.
   */
  private underlinedLevel(text: string): number | undefined {
    const line = this.lineAt(this.at + 1)
    const isTitle = /[\p{L}\p{N}]/u.test(text) && !/^(?:#{1,6}\s|>|!\[)/.test(text)
    if (!isTitle) return undefined
    if (/^={3,}$/.test(line)) return 1
    const standsAlone =
      !this.lineAt(this.at - 1) && text.length <= 60 && !/[。，；：！？…,;:!?]|\.$/.test(text)
    return /^-{3,}$/.test(line) && standsAlone ? 2 : undefined
  }
}

function readBlock(text: string): DocxSection {
  const [first, ...others] = text.startsWith('![') ? parseInlineRuns(text) : []
  if (first?.image && others.length === 0) return imageSection(first.text, first.image)
  const [, hashes, title] = /^(#{1,6})\s+(.+?)(?:\s+#+)?$/.exec(text) ?? []
  if (hashes && title) return heading(title, hashes.length)
  const [, quote] = /^>\s+(.+)$/.exec(text) ?? []
  return quote
    ? { type: 'quote', text: processInlineMarkdown(quote) }
    : { type: 'paragraph', text: processInlineMarkdown(text) }
}

function heading(text: string, level: number): DocxSection {
  const plain = text.replace(/!?\[([^\][]*)\]\([^)]*\)/g, '$1').replaceAll('**', '')
  return { type: 'heading', text: processInlineMarkdown(plain), level }
}

function imageSection(alt: string, source: string): DocxSection {
  const text = alt || '图片'
  if (!source.startsWith('data:')) return { type: 'image', text, url: source }
  const imageType = /^data:(image\/[^;]+)/.exec(source)?.[1] ?? 'image/png'
  return { type: 'image', text, imageData: source, imageType }
}

/** Replaces checkboxes and `<br>` tags by characters, except within backticks. */
function processInlineMarkdown(text: string): string {
  const plain = text
    .replace(/^\[ \]\s/, '☐ ')
    .replace(/^\[x\]\s/i, '☑ ')
    .replace(/`[^`]+`|<br\s*\/?>/gi, (whole) => (whole.startsWith('<') ? '\n' : whole))
  return unescapeMarks(plain)
}

function indentOf(line: string): number {
  return /^[ \t]*/.exec(line)![0].replaceAll('\t', '    ').length
}

function hasBar(text: string): boolean {
  return /(?<!\\)\|/.test(text)
}

/** Splits a table row into cells. Empty cells are kept, so that the others stay below their headers. */
function tableCells(row: string, hasSideBars = row.startsWith('|')): string[] {
  return row
    .slice(hasSideBars && row.startsWith('|') ? 1 : 0)
    .replace(/(?<!\\)\|$/, '')
    .split(/(?<!\\)\|/)
    .map((cell) => processInlineMarkdown(cell.trim().replaceAll('\\|', '|')))
}

function isAlignmentRow(cells: string[]): boolean {
  return cells.every((cell) => /^:?-+:?$/.test(cell))
}

function parseTableAlignment(cells: string[]): ColumnAlignment[] {
  return cells.map((cell) => (cell.endsWith(':') ? (cell.startsWith(':') ? 'center' : 'right') : 'left'))
}

/**
 * Removes line numbers that models copy along with code. Only consecutive numbers are line numbers; others belong to
 * the code.
 */
function withoutLineNumbers(lines: string[]): string[] {
  const numbered = /^\s*(\d+)[:．] ?/
  const numbers = lines.filter((line) => line.trim()).map((line) => Number(numbered.exec(line)?.[1]))
  const isCounted = numbers.every((number, index) => number === numbers[0]! + index)
  return isCounted ? lines.map((line) => line.replace(numbered, '')) : lines
}

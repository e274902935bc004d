/*
 * Reads Markdown in a single pass and collects the sections of a document. Lines of code, tables
 * and lists are gathered in an open part, which becomes a section only when a line of another kind
 * or the end of the text closes it. At most one such part is open at a time, and that keeps the
 * sections in the order of the text. Other lines become sections at once.
 */
import type { ColumnAlignment, DocxSection } from './section'

/**
 * A table whose end hasn't been reached. Its fields carry the names of the section's fields,
 * because `endTable` spreads them into it.
 */
interface OpenTable {
  headers: string[]
  rows: string[][]
  alignment?: ColumnAlignment[]
}

/** Takes Markdown line by line into the sections of a Word document. Any text will do. */
export function markdownToDocxSections(markdown: string): DocxSection[] {
  const reader = new SectionReader()
  // A reader serves one text only. `finish` has to follow the last line, or a part that is still
  // open would be lost.
  for (const line of markdown.split('\n')) reader.read(line)
  return reader.finish()
}

class SectionReader {
  private readonly sections: DocxSection[] = []
  /**
   * The opening fence is kept because its length decides which line can close the block.
   */
  private code: { lines: string[]; language: string; fence: string } | undefined
  private table: OpenTable | undefined
  private items: string[] = []

  finish(): DocxSection[] {
    // Code without a closing fence is kept, too, and reaches to the end of the text.
    this.endCode()
    this.endListAndTable()
    return this.sections
  }

  read(line: string): void {
    const text = line.trim()
    const fence = /^`{3,}/.exec(text)?.[0]
    if (this.code) {
      // Only a line of nothing but backticks, at least as many as in the opening, closes the
      // block. Within a block opened by four, both ```` ```js ```` and ```` ``` ```` are therefore
      // code. Code lines are stored untrimmed to keep their indentation.
      if (fence === text && fence.length >= this.code.fence.length) this.endCode()
      else this.code.lines.push(line)
    } else if (fence) {
      this.endListAndTable()
      this.code = { lines: [], language: text.slice(fence.length).trim().toLowerCase(), fence }
    } else if (text.startsWith('|')) {
      this.endList()
      this.readTableRow(text)
    } else {
      this.endTable()
      this.readText(line, text)
    }
  }

  private readText(line: string, text: string): void {
    const [, number = '', item] = /^(?:[-*+]|(\d+[.)]))\s+(.+)$/.exec(text) ?? []
    const isRule = /^(?:-{3,}|\*{3,})$/.test(text)
    if (item && !isRule) {
      // The depth comes from the untrimmed line. Four spaces before `1. 三` give level 2, so the
      // item is stored with four spaces, its number and its text. Bullets leave no mark.
      this.items.push(
        '  '.repeat(detectIndentLevel(line)) + (number && `${number} `) + processInlineMarkdown(item),
      )
      return
    }
    // A blank line gets here as well, so items on either side of it end up in separate lists.
    this.endList()
    if (isRule) this.sections.push({ type: 'divider' })
    else if (text && text !== '>') this.addSection(readBlock(text))
  }

  /** Answers tend to give their title twice. */
  private addSection(section: DocxSection): void {
    // Blank lines add no section, so a repeated heading is recognized across them. A different
    // level makes it a heading of its own.
    const last = this.sections.at(-1)
    const isRepeated =
      section.type === 'heading' &&
      last?.type === 'heading' &&
      last.text === section.text &&
      last.level === section.level
    if (!isRepeated) this.sections.push(section)
  }

  private readTableRow(text: string): void {
    const cells = tableCells(text)
    const isAlignment = cells.every((cell) => /^:?-+:?$/.test(cell))
    // The first row of dashes below the headers sets the alignment. One before any headers is
    // dropped, and later ones are ordinary rows.
    if (isAlignment && !this.table?.alignment) {
      if (this.table) this.table.alignment = parseTableAlignment(cells)
    } else if (this.table) {
      this.table.rows.push(cells)
    } else if (cells.some(Boolean)) {
      this.table = { headers: cells, rows: [] }
    }
  }

  private endListAndTable(): void {
    this.endList()
    this.endTable()
  }

  private endList(): void {
    if (this.items.length > 0) this.sections.push({ type: 'list-item', items: this.items })
    // Needs a new array, because the section just added holds the old one.
    this.items = []
  }

  private endTable(): void {
    if (this.table) this.sections.push({ type: 'table', ...this.table })
    this.table = undefined
  }

  private endCode(): void {
    if (this.code && this.code.lines.length > 0) {
      const text = withoutLineNumbers(this.code.lines).join('\n')
      this.sections.push({ type: 'code-block', text, language: this.code.language || undefined })
    }
    this.code = undefined
  }
}

function readBlock(text: string): DocxSection {
  // Matches only if the picture is the whole line. An empty address counts as well, hence the
  // comparison with undefined below.
  const [, alt = '', source] = /^!\[([^\]]*)\]\(([^)]*)\)$/.exec(text) ?? []
  if (source !== undefined) return imageSection(alt, source)
  const [, hashes, heading] = /^(#{1,6})\s+(.+)$/.exec(text) ?? []
  if (hashes && heading)
    return {
      type: 'heading',
      text: processInlineMarkdown(heading).replaceAll('**', ''),
      level: hashes.length,
    }
  const [, quote] = /^>\s+(.+)$/.exec(text) ?? []
  return quote
    ? { type: 'quote', text: processInlineMarkdown(quote) }
    : { type: 'paragraph', text: processInlineMarkdown(text) }
}

function imageSection(alt: string, source: string): DocxSection {
  const text = alt || '图片'
  if (!source.startsWith('data:')) return { type: 'image', text, url: source }
  const imageType = /^data:(image\/[^;]+)/.exec(source)?.[1] ?? 'image/png'
  return { type: 'image', text, imageData: source, imageType }
}

/** Links and images as plain text; what stands between backticks is left alone. */
function processInlineMarkdown(text: string): string {
  // Backticks come first in the pattern, so a link inside them is consumed as code and returned as
  // it is. A link whose label equals its address is written once.
  return text
    .replace(/^\[ \]\s/, '☐ ')
    .replace(/^\[x\]\s/i, '☑ ')
    .replace(
      /`[^`]+`|!\[([^\]]*)\]\([^)]*\)|\[([^\]]+)\]\(([^)]*)\)|<br\s*\/?>/gi,
      (whole, alt: string | undefined, label: string | undefined, address: string) => {
        if (alt !== undefined) return `(图片:${alt || 'image'})`
        if (label !== undefined) return label === address ? label : `${label} (${address})`
        return whole.startsWith('<') ? '\n' : whole
      },
    )
}

function detectIndentLevel(line: string): number {
  // Two spaces make a level and an odd one is ignored: three spaces give level 1. Tabs don't
  // count.
  return Math.floor(/^ */.exec(line)![0].length / 2)
}

/** Empty cells count: without them all that follow would stand under the wrong header. */
function tableCells(row: string): string[] {
  // The outer bars go first, since splitting at them would add an empty cell at each end. Escaped
  // bars don't split: `x\|y` becomes the cell `x|y`.
  return row
    .replace(/^\||(?<!\\)\|$/g, '')
    .split(/(?<!\\)\|/)
    .map((cell) => processInlineMarkdown(cell.trim().replaceAll('\\|', '|')))
}

function parseTableAlignment(cells: string[]): ColumnAlignment[] {
  return cells.map((cell) => (cell.endsWith(':') ? (cell.startsWith(':') ? 'center' : 'right') : 'left'))
}

/** Answers copy code with an editor's line numbers, which count up; other numbers belong to the code. */
function withoutLineNumbers(lines: string[]): string[] {
  // A line without a number gives NaN, which equals nothing, so a single such line keeps the whole
  // code as it is. Blank lines are left out of the count. For 7 and 8, the check is 7 + 0 and 7 +
  // 1.
  const numbered = /^\s*(\d+)[:．] ?/
  const numbers = lines.filter((line) => line.trim()).map((line) => Number(numbered.exec(line)?.[1]))
  const isCounted = numbers.every((number, index) => number === numbers[0]! + index)
  return isCounted ? lines.map((line) => line.replace(numbered, '')) : lines
}

/*
 * Writes sections back out as Markdown, one string for each section, joined by blank lines. The
 * place of the references heading is looked up first, because headings from there on are titled
 * differently. The type of a section then picks a helper, and for headings, paragraphs, quotes,
 * list items and table cells formatted runs win over the plain text if there are any.
 */
import { markdownTable } from '../../../../base/documents/markdownTable'
import type { InlineRun } from '../../text/textMarks'
import { isReferencesTitle, plainTitle } from '../structure/headingTitles'
import { columnCount, type DocxSection } from '../section'

/** Converts the numbered sections of a document to Markdown, without a title page. */
export function toMarkdown(sections: DocxSection[]): string {
  // A heading without a level counts as level 1, here and when it is written. Without a match this
  // is -1.
  const references = sections.findIndex(
    ({ type, level, text = '' }) =>
      type === 'heading' && (level || 1) === 1 && isReferencesTitle(plainTitle(text)),
  )
  // The references heading itself is included. Without the check for -1, every heading would count
  // as coming after it.
  return sections
    .map((section, index) => sectionMarkdown(section, references >= 0 && index >= references))
    .join('\n\n')
}

function sectionMarkdown(section: DocxSection, isAfterReferences: boolean): string {
  const { type, text = '', runs } = section
  switch (type) {
    case 'divider':
      return '---'
    case 'heading': {
      const title = runs?.length ? runsMarkdown(runs) : isAfterReferences ? plainTitle(text) : text
      return `${'#'.repeat(section.level || 1)} ${title}`
    }
    case 'paragraph':
      return paragraphMarkdown(section) + (section.url ? ` ([链接](${section.url}))` : '')
    case 'list-item':
      return listMarkdown(section)
    case 'table':
      return tableMarkdown(section)
    case 'code-block':
      return codeMarkdown(section)
    case 'image':
      // Embedded data comes before the URL, so such a picture is written out in full as a data
      // URI.
      return `![${text || '图片'}](${section.imageData || section.url || ''})`
    case 'quote':
      // Marks the start of every line, so that blank lines stay in the quote, too: `a\nb` becomes
      // `> a\n> b`.
      return (runs?.length ? runsMarkdown(runs) : text).replace(/^/gm, '> ')
  }
}

function paragraphMarkdown({ text = '', runs, bold, italic }: DocxSection): string {
  if (runs?.length) return runsMarkdown(runs)
  // Marks around nothing but spaces would show up as asterisks.
  if (!text.trim()) return text
  return bold ? `**${text}**` : italic ? `*${text}*` : text
}

function listMarkdown({ items = [], itemFormats = [] }: DocxSection): string {
  return items
    .map((item, index) => (itemFormats[index]?.length ? runsMarkdown(itemFormats[index]) : item))
    .map((item) => `- ${item.replaceAll('\n', '\n  ')}`)
    .join('\n')
}

function tableMarkdown({
  headers = [],
  rows = [],
  headerFormats = [],
  rowFormats = [],
}: DocxSection): string {
  // Counts over the widest extent of the table, so that a short row is filled up with empty cells.
  const columns = Array.from({ length: columnCount({ headers, rows }) }, (_, column) => column)
  const line = (texts: string[], formats: InlineRun[][] = []) =>
    columns.map((column) => {
      const cell = formats[column]?.length ? runsMarkdown(formats[column]) : (texts[column] ?? '')
      return cell.replaceAll('\\|', '|') // `markdownTable` escapes bars itself
    })
  return markdownTable([
    line(headers, headerFormats),
    ...rows.map((row, index) => line(row, rowFormats[index])),
  ])
}

/** Returns a fenced code block. Its fence is longer than any fence inside the code. */
function codeMarkdown({ text = '', language }: DocxSection): string {
  // The 2 yields the usual fence of three backticks. If the code contains a run of four, the fence
  // gets five.
  const longest = Math.max(2, ...Array.from(text.matchAll(/`{3,}/g), ([fence]) => fence.length))
  const fence = '`'.repeat(longest + 1)
  return `${fence}${language === 'mermaid' ? 'mermaid' : ''}\n${text}\n${fence}`
}

function runsMarkdown(runs: InlineRun[]): string {
  return runs
    .map(({ text, bold, italic, code }) => {
      // Backticks go on first, because marks inside them would be read as part of the code.
      let markdown = code ? `\`${text}\`` : text
      if (bold) markdown = `**${markdown}**`
      return italic ? `*${markdown}*` : markdown
    })
    .join('')
}

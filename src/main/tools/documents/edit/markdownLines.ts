import type { ShownLine } from '../../../base/documents/shownLines'

// Documents are shown to the model as Markdown. These functions separate Markdown syntax from the document's own
// text.

/** Whether only the prefix is left of a line, such as its list number, so that the paragraph itself is empty. */
export const isOnlyPrefix = (text: string, { prefix }: ShownLine) =>
  prefix !== '' && text.trim() === prefix.trim()

export const isTableRow = (text: string) => /^\s*\|.*\|\s*$/.test(text)
export const isRule = (text: string) => /^\s*\|(?:\s*:?-+:?\s*\|)+\s*$/.test(text)
export const levelOf = (text: string) => /^(#+) /.exec(text)?.[1]?.length ?? 0

/** Converts the `<br>` tags of a Markdown table cell to line breaks. */
export const convertLineBreaks = (text: string) => text.replace(/<br\s*\/?>/g, '\n')

/** Returns the cell texts of a Markdown table row. */
export function cellsOf(text: string): string[] {
  const inner = text
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '')
  return inner.split(/(?<!\\)\|/).map((cell) => cell.trim().replaceAll('\\|', '|'))
}

/** Removes surrounding spaces and `**` marks that the paragraph didn't have before. */
export function withoutAddedMarks(text: string, before: string): string {
  const words = before.includes('**') ? text : text.replace(/\*\*([^*\n]+)\*\*/g, '$1')
  const begun = /^\s/.test(before) ? words : words.trimStart()
  return /\s$/.test(before) ? begun : begun.trimEnd()
}

/** Removes the `#` marks of a heading. */
export const withoutHeadingMarks = (text: string) => text.replace(/^\s*#+ /, '')

const numerals = '零〇一二三四五六七八九十百千两'

/** Removes the prefix that was only added for display, such as a list number. The number itself may have changed. */
export function withoutPrefix(text: string, { prefix }: ShownLine): string {
  const level = levelOf(text)
  if (level > 0 && level !== levelOf(prefix))
    throw new Error(`没有写入：标题级别不能这样改。请用 code-exec（可加载 jszip）改这一段的样式：${text}`)
  const words = withoutHeadingMarks(text)
  const label = prefix.replace(/^#+ /, '').trimStart()
  if (!label) return words
  if (words.trimStart().startsWith(label)) return words.trimStart().slice(label.length)
  const number = label.trim()
  // A number without punctuation could also be the beginning of the text itself.
  if (new RegExp(`^[A-Za-z\\d${numerals}]+$`).test(number)) return words
  const pattern = number
    .replace(/[.*+?^${}()|[\]\\/-]/g, '\\$&')
    .replace(/\d+/g, '\\d+')
    .replace(new RegExp(`[${numerals}]+`, 'g'), `[${numerals}\\d]+`)
    .replace(/(?<!\\)[A-Za-z]+/g, '[A-Za-z]+')
  return words.replace(new RegExp(`^\\s*${pattern === '\\-' ? '[-*•]' : pattern}(?!\\d)\\s*`), '')
}

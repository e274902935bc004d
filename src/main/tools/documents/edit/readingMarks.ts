import type { ShownLine } from '../../../base/documents/shownLines'

// Reading puts a document's text into Markdown. These tell its marks from the text itself.

/** All that stands in the paragraph has gone; what is left is only there where it's read. */
export const isOnlyPrefix = (text: string, { prefix }: ShownLine) =>
  prefix !== '' && text.trim() === prefix.trim()

export const isTableRow = (text: string) => /^\s*\|.*\|\s*$/.test(text)
export const isRule = (text: string) => /^\s*\|(?:\s*:?-+:?\s*\|)+\s*$/.test(text)
export const levelOf = (text: string) => /^(#+) /.exec(text)?.[1]?.length ?? 0

/** As a Markdown table writes the line ends in a cell. */
export const withLineEnds = (text: string) => text.replace(/<br\s*\/?>/g, '\n')

/** The texts of a Markdown row's cells. */
export function cellsOf(text: string): string[] {
  const inner = text
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '')
  return inner.split(/(?<!\\)\|/).map((cell) => cell.trim().replaceAll('\\|', '|'))
}

/** Without what the paragraph has none of: blanks around its text, and Markdown's marks for bold. */
export function asWritten(text: string, before: string): string {
  const words = before.includes('**') ? text : text.replace(/\*\*([^*\n]+)\*\*/g, '$1')
  const begun = /^\s/.test(before) ? words : words.trimStart()
  return /\s$/.test(before) ? begun : begun.trimEnd()
}

/** Without the marks of a heading. */
export const withoutMarks = (text: string) => text.replace(/^\s*#+ /, '')

const numerals = '零〇一二三四五六七八九十百千两'

/** The text without what only its reading puts before it. A number may be another one now. */
export function withoutPrefix(text: string, { prefix }: ShownLine): string {
  const level = levelOf(text)
  if (level > 0 && level !== levelOf(prefix))
    throw new Error(`没有写入：标题级别不能这样改。请用 code-exec（可加载 jszip）改这一段的样式：${text}`)
  const words = withoutMarks(text)
  const number = prefix.replace(/^#+ /, '').trim()
  if (!number) return words
  if (words.trimStart().startsWith(`${number} `)) return words.trimStart().slice(number.length + 1)
  // A number without any mark could as well begin the text itself.
  if (new RegExp(`^[A-Za-z\\d${numerals}]+$`).test(number)) return words
  const pattern = number
    .replace(/[.*+?^${}()|[\]\\/-]/g, '\\$&')
    .replace(/\d+/g, '\\d+')
    .replace(new RegExp(`[${numerals}]+`, 'g'), `[${numerals}\\d]+`)
    .replace(/(?<!\\)[A-Za-z]+/g, '[A-Za-z]+')
  return words.replace(new RegExp(`^\\s*${pattern === '\\-' ? '[-*•]' : pattern}(?!\\d)\\s*`), '')
}

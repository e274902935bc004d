/** A stretch of text of one look. */
export interface InlineRun {
  text: string
  bold?: boolean
  italic?: boolean
  code?: boolean
}

/**
 * Bold, italic and code as Markdown marks them. Marks inside words and beside blanks are plain characters,
 * so that `max_retry_count`, `3 * 4 * 5` and the gaps of "____年__月__日" stay what they are.
 */
const marked = new RegExp(
  [
    '`([^`\n]+)`',
    String.raw`(?<!\*)\*\*(?=\*?[^\s*])(.+?)(?<=\S)\*\*(?!\*)`,
    String.raw`(?<![\p{L}\p{N}_])__(?=[\p{L}\p{N}])(.+?)(?<=[^\s_])__(?![\p{L}\p{N}_])`,
    String.raw`(?<![\w*])\*(?=[^\s*])(.+?)(?<=[^\s*])\*(?![\w*])`,
    String.raw`(?<![\p{L}\p{N}_])_(?=[\p{L}\p{N}])(.+?)(?<=[^\s_])_(?![\p{L}\p{N}_])`,
  ].join('|'),
  'gu',
)

/** Never empty: a text without marks is one run. */
export function parseInlineRuns(text: string): InlineRun[] {
  const runs = parse(text, {})
  return runs.length > 0 ? runs : [{ text }]
}

function parse(text: string, look: Omit<InlineRun, 'text'>): InlineRun[] {
  const runs: InlineRun[] = []
  const addPlain = (plain: string) => plain && runs.push({ ...look, text: plain })
  let end = 0
  for (const match of text.matchAll(marked)) {
    const [whole, code, bold = match[3], italic = match[4] ?? match[5]] = match
    addPlain(text.slice(end, match.index))
    if (code) runs.push({ ...look, text: code, code: true })
    else if (bold) runs.push(...parse(bold, { ...look, bold: true }))
    else if (italic) runs.push(...parse(italic, { ...look, italic: true }))
    end = match.index + whole.length
  }
  addPlain(text.slice(end))
  return runs
}

const listMark =
  /^(?:\d{1,3}(?:\.(?!\d)|[)、）])|[（(][\d一二三四五六七八九十]{1,3}[)）]|[①-⑳☐☑]|[一二三四五六七八九十]{1,3}、)\s*/

/** Takes off the number that an item brings along, such as "2." or "（一）". It stands in place of a bullet. */
export function splitListMark(item: string): { mark?: string; text: string } {
  const mark = listMark.exec(item)?.[0] ?? ''
  return { mark: mark.trim() || undefined, text: item.slice(mark.length) }
}

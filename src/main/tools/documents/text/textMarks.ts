/** A stretch of text of one look. */
export interface InlineRun {
  text: string
  bold?: boolean
  italic?: boolean
  code?: boolean
}

/** Backslashes in it are no escapes. */
const windowsPath = String.raw`(?<![A-Za-z])[A-Za-z]:\\[^\s<>"|*，。；、]*`

/**
 * Bold, italic and code as Markdown marks them. Marks inside words and beside blanks are plain characters,
 * so that `max_retry_count`, `3 * 4 * 5` and the gaps of "____年__月__日" stay what they are.
 */
const marked = new RegExp(
  [
    windowsPath,
    String.raw`\\([*_~` + '`])',
    '`([^`\n]+)`',
    String.raw`(?<!\*)\*\*(?=\*?[^\s*])(.+?)(?<=[^\s\\])\*\*(?!\*)`,
    String.raw`(?<![\p{L}\p{N}_])__(?=[\p{L}\p{N}])(.+?)(?<=[^\s_\\])__(?![\p{L}\p{N}_])`,
    String.raw`(?<![\w*])\*(?=[^\s*])(.+?)(?<=[^\s*\\])\*(?![\w*])`,
    String.raw`(?<![\p{L}\p{N}_])_(?=[\p{L}\p{N}])(.+?)(?<=[^\s_\\])_(?![\p{L}\p{N}_])`,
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
  let plain = ''
  const add = (...marked: InlineRun[]) => {
    if (plain) runs.push({ ...look, text: plain })
    plain = ''
    runs.push(...marked)
  }
  let end = 0
  for (const match of text.matchAll(marked)) {
    const [whole, escaped, code, bold = match[4], italic = match[5] ?? match[6]] = match
    plain += text.slice(end, match.index)
    if (code) add({ ...look, text: code, code: true })
    else if (bold) add(...parse(bold, { ...look, bold: true }))
    else if (italic) add(...parse(italic, { ...look, italic: true }))
    else plain += escaped ?? whole
    end = match.index + whole.length
  }
  plain += text.slice(end)
  add()
  return runs
}

const blockMarkEscape = new RegExp(
  String.raw`${windowsPath}|` + '`[^`]+`' + String.raw`|\\([#+.!|<>=-])`,
  'g',
)

/** Takes the backslash from marks that mean nothing inside a text; `parseInlineRuns` takes those of the others. */
export function withoutMarkEscapes(text: string): string {
  return text.replace(blockMarkEscape, (whole, mark?: string) => mark ?? whole)
}

const listMark =
  /^(?:\d{1,3}(?:\.(?!\d)|[)、）])|[（(][\d一二三四五六七八九十]{1,3}[)）]|[①-⑳☐☑]|[一二三四五六七八九十]{1,3}、)\s*/

/** Takes off the number that an item brings along, such as "2." or "（一）". It stands in place of a bullet. */
export function splitListMark(item: string): { mark?: string; text: string } {
  const mark = listMark.exec(item)?.[0] ?? ''
  return { mark: mark.trim() || undefined, text: item.slice(mark.length) }
}

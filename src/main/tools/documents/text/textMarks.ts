/** A part of a text with uniform formatting. */
export interface InlineRun {
  text: string
  bold?: boolean
  italic?: boolean
  code?: boolean
  superscript?: boolean
  subscript?: boolean
  /** Whether the text is a LaTeX formula. */
  formula?: boolean
  /** The formula as MathML, for web pages. */
  mathMl?: string
  /** The name of the referenced footnote. `note` is its text, once it is found. */
  footnote?: string
  note?: string
  /** The link's URL. */
  link?: string
  /** The source of a picture whose description is `text`. In a finished document it is a data URI. */
  image?: string
}

/** Office programs reject files with longer URLs. */
const maxLinkLength = 2000

/**
 * Returns the URL if it is a valid web or mail address, else undefined. Office programs can't open files with invalid
 * links.
 */
export function safeLink(address: string | undefined): string | undefined {
  if (!address || !/^(?:https?|mailto):/i.test(address.trim()) || !URL.canParse(address)) return undefined
  const { href } = new URL(address)
  return href.length <= maxLinkLength ? href : undefined
}

/** Matches a Windows path, whose backslashes aren't escape characters. */
const windowsPath = String.raw`(?<![A-Za-z])[A-Za-z]:\\[^\s<>"|*，。；、]*`

/**
 * Matches the text between two dollar signs that is a formula: it contains a mathematical symbol or is a short name.
 * Prices don't match.
 */
const dollarFormula = [
  String.raw`[A-Za-z]'?(?:\s*,\s*[A-Za-z]'?)*`,
  String.raw`[A-Za-z]+\([^$\n\u4e00-\u9fff]*\)`,
  String.raw`[^$\n\u4e00-\u9fff]*[\\^_=<>{}+][^$\n]*?`,
].join('|')

/**
 * The patterns of inline Markdown, each with the marked text as its only group. Marks inside words and next to spaces
 * are ordinary characters, so that `max_retry_count`, `__init__.py`, `3 * 4 * 5` and the gaps of "____年__月__日" stay
 * unchanged. The marked text can't contain another opening mark of the same kind, because the search would take
 * minutes in a long text full of them.
 */
const marks = [
  ['plain', `(${windowsPath})`],
  ['plain', String.raw`\\([*_~$` + '`])'],
  ['code', '`([^`\n]+)`'],
  ['formula', String.raw`\$\$([^$]+)\$\$`],
  ['formula', String.raw`\\\[((?:(?!\\[[\]]).)+)\\\]`],
  ['formula', String.raw`\\\(((?:(?!\\[()]).)+)\\\)`],
  ['formula', String.raw`(?<![\\$\w])\$(?=[^\s$])(${dollarFormula})(?<=[^\s\\])\$(?![\d$])`],
  ['link', String.raw`(!?\[[^\][\n]*(?:\[[^\][\n]*\][^\][\n]*)*\]\([^()\n]*(?:\([^()\n]*\)[^()\n]*)*\))`],
  ['address', String.raw`<((?:https?://|mailto:)[^\s<>]+)>`],
  ['footnote', String.raw`\[\^([^\]\s]{1,20})\]`],
  ['superscript', String.raw`<sup>([^<]+)</sup>`],
  ['subscript', String.raw`<sub>([^<]+)</sub>`],
  ['bold', String.raw`(?<!\*)\*\*(?=\*?[^\s*])((?:[^*]|\*(?!\*)|\*(?=\*\*(?!\*)))+?)(?<=[^\s\\])\*\*(?!\*)`],
  [
    'bold',
    String.raw`(?<![\p{L}\p{N}_])__(?=[\p{L}\p{N}])(?![a-z\d_]+__)((?:[^_]|_(?!_))+)(?<=[^\s_\\])__(?![\p{L}\p{N}_])`,
  ],
  ['italic', String.raw`(?<![\w*])\*(?=[^\s*])((?:[^*\\]|\\.)+)(?<=[^\s\\])\*(?![\w*])`],
  [
    'italic',
    String.raw`(?<![\p{L}\p{N}_])_(?=[\p{L}\p{N}])((?:[^_]|(?<=[\p{L}\p{N}\\])_(?=[\p{L}\p{N}]))+)(?<=[^\s_\\])_(?![\p{L}\p{N}_])`,
  ],
] as const
const marked = new RegExp(marks.map(([, pattern]) => pattern).join('|'), 'gu')

/** Splits a text into formatted runs. The result contains at least one run. */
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
    const group = match.findIndex((content, index) => index > 0 && content !== undefined)
    const [kind] = marks[group - 1]!
    const content = match[group]!
    plain += text.slice(end, match.index)
    if (kind === 'plain') plain += content
    else if (kind === 'bold' || kind === 'italic') add(...parse(content, { ...look, [kind]: true }))
    else if (kind === 'link') add(...parseLink(content, look))
    else if (kind === 'address')
      add({ ...look, text: content.replace(/^mailto:/, ''), link: safeLink(content) })
    else if (kind === 'footnote') add({ ...look, text: `[${content}]`, superscript: true, footnote: content })
    else add({ ...look, text: content.trim(), [kind]: true })
    end = match.index + match[0].length
  }
  plain += text.slice(end)
  add()
  return runs
}

/**
 * Parses "[label](address)", or a picture if it starts with "!". If the address isn't a valid link, it is shown as
 * text.
 */
function parseLink(source: string, look: Omit<InlineRun, 'text'>): InlineRun[] {
  const [, mark, label = '', address = ''] =
    /^(!?)\[(.*)\]\(\s*<?(.*?)>?(?:\s+(?:"[^"]*"|'[^']*'))?\s*\)$/.exec(source) ?? []
  if (mark) return [{ ...look, text: label, image: address }]
  const link = safeLink(address)
  if (link) return parse(label || address, { ...look, link })
  const isInside = address.startsWith('#') || address === label
  return parse(isInside ? label : `${label} (${address})`, look)
}

const blockMarkEscape = new RegExp(
  String.raw`${windowsPath}|` + '`[^`]+`' + String.raw`|\$\$[^$]+\$\$|\$[^$\s][^$\n]*\$|\\([#+.!|<>=-])`,
  'g',
)

/**
 * Removes the backslash before characters that have no meaning within a line. `parseInlineRuns` handles the other
 * escaped characters.
 */
export function unescapeMarks(text: string): string {
  return text.replace(blockMarkEscape, (whole, mark?: string) => mark ?? whole)
}

const listMark =
  /^(?:\d{1,3}(?:\.(?!\d)|[)、）])|[（(][\d一二三四五六七八九十]{1,3}[)）]|[①-⑳☐☑]|[一二三四五六七八九十]{1,3}、)\s*/

/** Separates the number or mark of a list item, such as "2." or "（一）", from its text. It replaces the bullet. */
export function splitListMark(item: string): { mark?: string; text: string } {
  const mark = listMark.exec(item)?.[0] ?? ''
  return { mark: mark.trim() || undefined, text: item.slice(mark.length) }
}

/** Removes the bullet at the start of a line, but not the indentation. */
export const withoutBullet = (line: string): string => line.replace(/^(\s*)[-*•·]\s+/, '$1')

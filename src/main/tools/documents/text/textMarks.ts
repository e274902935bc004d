/** A stretch of text of one look. */
export interface InlineRun {
  text: string
  bold?: boolean
  italic?: boolean
  code?: boolean
  superscript?: boolean
  subscript?: boolean
  /** Whether the text is LaTeX. */
  formula?: boolean
  /** The formula as web pages show it. */
  mathMl?: string
  /** The footnote that it refers to: its name, and its text once that is found. */
  footnote?: string
  note?: string
  /** The address that it leads to. */
  link?: string
  /** Where the picture comes from whose description the text is; in a finished document its data. */
  image?: string
}

/** Office programs refuse a file with a longer address. */
const longestLink = 2000

/** Only links to the web and to mail; an address that no program can read would break the file. */
export function safeLink(address: string | undefined): string | undefined {
  if (!address || !/^(?:https?|mailto):/i.test(address.trim()) || !URL.canParse(address)) return undefined
  const { href } = new URL(address)
  return href.length <= longestLink ? href : undefined
}

/** Backslashes in it are no escapes. */
const windowsPath = String.raw`(?<![A-Za-z])[A-Za-z]:\\[^\s<>"|*，。；、]*`

/** What stands between two dollar signs: a sign of mathematics, or hardly more than a name. Prices have neither. */
const dollarFormula = [
  String.raw`[A-Za-z]'?(?:\s*,\s*[A-Za-z]'?)*`,
  String.raw`[A-Za-z]+\([^$\n\u4e00-\u9fff]*\)`,
  String.raw`[^$\n\u4e00-\u9fff]*[\\^_=<>{}+][^$\n]*?`,
].join('|')

/**
 * The marks of Markdown, each with what it marks as its only group. Marks inside words and beside blanks are plain
 * characters, so that `max_retry_count`, `__init__.py`, `3 * 4 * 5` and the gaps of "____年__月__日" stay what they are. What is marked
 * holds no other opening mark of its kind: else a long text full of them would take minutes.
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

/** "[label](address)", or, with "!" before it, a picture. What can't be a link keeps its address to be read. */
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

/*
 * Colours code by scanning it once with a single regular expression built from the patterns of its
 * language. Matches become coloured runs, the text between them plain ones, and words are sorted
 * further by lookup. Only then are the runs cut at line breaks, so a token that spans lines keeps
 * its look on each of them.
 */
import { findLanguage, type Language } from './findLanguage'

export interface CodeRun {
  text: string
  color?: string
  bold?: boolean
}

/**
 * Keys must equal the group names in tokens or the kinds that wordKinds returns.
 */
const colors: Record<string, string> = {
  comment: '6A737D',
  meta: '6A737D',
  string: '032F62',
  number: '005CC5',
  literal: '005CC5',
  attribute: '6F42C1',
  function: '6F42C1',
  variable: 'E36209',
  keyword: 'D73A49',
}

/** Longer code isn't highlighted, because every coloured run makes the file larger and slower to write. */
const maxHighlightedLength = 100_000

/** Splits code into lines of coloured runs. Joined together, the runs are the unchanged code. */
export function highlightCode(code: string, language: string): CodeRun[][] {
  const lines: CodeRun[][] = [[]]
  for (const { text, ...look } of runsOf(code, findLanguage(language)))
    for (const [index, part] of text.split('\n').entries()) {
      if (index > 0) lines.push([])
      // Empty parts are dropped, so a blank line is an empty array.
      if (part) lines.at(-1)!.push({ text: part, ...look })
    }
  return lines
}

function runsOf(code: string, language: Language | undefined): CodeRun[] {
  if (!language || code.length > maxHighlightedLength) return [{ text: code }]
  const runs: CodeRun[] = []
  const kindOfWord = wordKinds(language)
  let end = 0
  for (const match of code.matchAll(tokens(language))) {
    const [text] = match
    // Only the alternative that matched has a defined group.
    const group = Object.entries(match.groups!).find(([, value]) => value !== undefined)![0]
    const kind = group === 'word' ? kindOfWord(text, code[match.index + text.length]) : group
    // The end stays put, so plain words join the next gap: x = 1 gives "x = " and "1".
    if (!kind) continue
    if (match.index > end) runs.push({ text: code.slice(end, match.index) })
    runs.push({ text, color: colors[kind], bold: kind === 'keyword' || undefined })
    end = match.index + text.length
  }
  if (end < code.length) runs.push({ text: code.slice(end) })
  return runs
}

function tokens({ comment, attribute, string, meta, variable }: Language): RegExp {
  const number = String.raw`(?<![\w.])\d[\w.]*`
  const word = String.raw`[A-Za-z_$][\w$]*`
  // The order decides between patterns that match at the same position: attributes precede strings
  // so that JSON keys aren't taken as strings.
  const kinds = { comment, attribute, string, meta, variable, number, word }
  const parts = Object.entries(kinds).filter(([, pattern]) => pattern)
  return new RegExp(parts.map(([kind, pattern]) => `(?<${kind}>${pattern})`).join('|'), 'gm')
}

function wordKinds({ keywords = '', literals = '', ignoresCase }: Language) {
  const [isKeyword, isLiteral] = [keywords, literals].map((words) => new Set(words.split(' ')))
  return (text: string, next: string | undefined): string | undefined => {
    const word = ignoresCase ? text.toLowerCase() : text
    // Checked before the parenthesis, so if( is a keyword, not a function.
    if (isKeyword!.has(word)) return 'keyword'
    if (isLiteral!.has(word)) return 'literal'
    return next === '(' ? 'function' : undefined
  }
}

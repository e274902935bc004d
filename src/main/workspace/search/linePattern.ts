import { literalPattern } from '../../base/text/literalPattern'

const MAX_SHOWN = 200
/** Longer ones are made by programs, and `a.*b` would look through all of it after every "a". */
const LONG_LINE = 10_000
/** Looks around or over line ends: then a match in the whole text says nothing about one in a line. */
const LOOKS_BEYOND_LINE = /\(\?[=!<]|\[\^\]|\\[SWDn]/

interface LineMatch {
  line: number
  text: string
}

/** A regular expression that is held against single lines; one that does not compile is taken literally. */
export class LinePattern {
  private readonly line: RegExp
  private readonly text: RegExp | undefined

  constructor(pattern: string, caseSensitive: boolean) {
    this.line = compile(pattern, caseSensitive ? 'g' : 'gi')
    if (!LOOKS_BEYOND_LINE.test(this.line.source))
      this.text = new RegExp(this.line.source, this.line.flags.replace('g', 'm'))
  }

  /** Counts the lines that match and hands back the first `limit` of them. */
  findIn(text: string, limit: number): { total: number; matches: LineMatch[] } {
    const found = { total: 0, matches: [] as LineMatch[] }
    if (this.text && !hasLongLine(text) && !this.text.test(text)) return found
    const lines = text.split('\n')
    if (lines.at(-1) === '') lines.pop()
    for (let index = 0; index < lines.length; index++) {
      const raw = lines[index]!
      const line = raw.endsWith('\r') ? raw.slice(0, -1) : raw
      const at = this.placeIn(line)
      if (at < 0) continue
      if (found.total++ < limit) found.matches.push({ line: index + 1, text: shown(line, at) })
    }
    return found
  }

  /** In a long line a match of up to half of `LONG_LINE` is always found, a longer one perhaps. */
  private placeIn(line: string): number {
    if (line.length <= LONG_LINE || this.line.source.includes('$')) return line.search(this.line)
    for (let start = 0; start < line.length; start += LONG_LINE / 2) {
      this.line.lastIndex = start
      const match = this.line.exec(line.slice(0, start + LONG_LINE))
      if (match) return match.index
    }
    return -1
  }
}

/** Every long line fills one of these blocks. */
function hasLongLine(text: string): boolean {
  const block = LONG_LINE / 2
  for (let at = 0; at + block <= text.length; at += block) {
    const end = text.indexOf('\n', at)
    if (end < 0 || end >= at + block) return true
  }
  return false
}

function compile(pattern: string, flags: string): RegExp {
  if (pattern.startsWith('(?i)')) return compile(pattern.slice(4), 'gi') // as other search tools have it
  try {
    const regExp = new RegExp(pattern, /\\[pP]\{|\\u\{/.test(pattern) ? `${flags}u` : flags)
    // What may come first is no condition, but costs a look at the rest of the line for each of its letters.
    return new RegExp(pattern.replace(/^\^?(\.\*\??)+/, ''), regExp.flags)
  } catch {
    return new RegExp(literalPattern(pattern), flags)
  }
}

/** A long line is cut so that the match is seen. */
function shown(line: string, at: number): string {
  const start = line.length > MAX_SHOWN && at > MAX_SHOWN - 50 ? at - 50 : 0
  return line.slice(start, start + MAX_SHOWN).trimEnd()
}

const MAX_SHOWN = 200
/** Looks around or over line ends: then a match in the whole text says nothing about one in a line. */
const LOOKS_BEYOND_LINE = /\(\?[=!<]|\[\^\]|\\[SWDn]/

export interface LineMatch {
  line: number
  text: string
}

/** A regular expression that is held against single lines; one that does not compile is taken literally. */
export class LinePattern {
  private readonly line: RegExp
  private readonly text: RegExp | undefined

  constructor(pattern: string, caseSensitive: boolean) {
    const flags = caseSensitive ? '' : 'i'
    this.line = compile(pattern, flags)
    if (!LOOKS_BEYOND_LINE.test(this.line.source))
      this.text = new RegExp(this.line.source, `${this.line.flags}m`)
  }

  /** Counts the lines that match and hands back the first `limit` of them. */
  findIn(text: string, limit: number): { total: number; matches: LineMatch[] } {
    const found = { total: 0, matches: [] as LineMatch[] }
    if (this.text && !this.text.test(text)) return found
    const lines = text.split('\n')
    if (lines.at(-1) === '') lines.pop()
    for (let index = 0; index < lines.length; index++) {
      const raw = lines[index]!
      const line = raw.endsWith('\r') ? raw.slice(0, -1) : raw
      const at = line.search(this.line)
      if (at < 0) continue
      if (found.total++ < limit) found.matches.push({ line: index + 1, text: shown(line, at) })
    }
    return found
  }
}

function compile(pattern: string, flags: string): RegExp {
  try {
    return new RegExp(pattern, /\\[pP]\{|\\u\{/.test(pattern) ? `${flags}u` : flags)
  } catch {
    return new RegExp(pattern.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'), flags)
  }
}

/** A long line is cut so that the match is seen. */
function shown(line: string, at: number): string {
  const start = line.length > MAX_SHOWN && at > MAX_SHOWN - 50 ? at - 50 : 0
  return line.slice(start, start + MAX_SHOWN).trimEnd()
}

/** Longer lines are usually generated. In them, `a.*b` would scan the whole rest of the line after every "a". */
const LONG_LINE = 2000
/** The time limit for all long lines of a search, per thread. */
const LONG_LINES_MS = 1000
/**
 * Lookarounds and classes that can match line ends. With them, a test of the whole text says nothing about single
 * lines.
 */
const LOOKS_BEYOND_LINE = /\(\?[=!<]|\[\^\]|\\[SWDn]/
const WHOLE_WORD = /^\(\?<!\\w\)\(\?:(.*)\)\(\?!\\w\)$/s
const PLAIN = /^(?:[^\\^$.*+?()[\]{}|]|\\[^\w])*$/

export interface LineMatch {
  line: number
  text: string
  at: number
  length: number
}

interface Found {
  total: number
  matches: LineMatch[]
  /** Whether long lines took so much time that some were left out. */
  isPartial: boolean
}

/** A regular expression that is matched against single lines, for searches in many files. */
export class LinePattern {
  private readonly line: RegExp
  /** The pattern for a piece of a line that doesn't include its end, so "$" must not match. */
  private readonly part: RegExp
  /** If this doesn't match a text, none of its lines can match. */
  private readonly text: RegExp | undefined
  /** Whether the pattern is plain text, which is fast to find in a long line too. */
  private readonly isPlain: boolean
  private spentMs = 0

  constructor(
    { source, flags }: RegExp,
    private readonly longLinesMs = LONG_LINES_MS,
  ) {
    const lineFlags = flags.replace(/[gmy]/g, '')
    const core = WHOLE_WORD.exec(source)?.[1] ?? source
    this.line = new RegExp(source, `${lineFlags}g`)
    this.part = new RegExp(withoutLineEnd(source), `${lineFlags}g`)
    this.isPlain = PLAIN.test(core)
    if (!LOOKS_BEYOND_LINE.test(core)) this.text = new RegExp(core, `${lineFlags}m`)
  }

  /**
   * Counts the matching lines and returns the first `limit` of them. Returns undefined for a text whose long lines
   * are slow to search, unless `mayTakeTime` is set.
   */
  findIn(text: string, limit: number, mayTakeTime: boolean): Found | undefined {
    const found: Found = { total: 0, matches: [], isPartial: false }
    const takesTime = !this.isPlain && hasLongLine(text)
    if (takesTime && !mayTakeTime) return undefined
    if (this.text && !takesTime && !this.text.test(text)) return found
    const lines = text.split('\n')
    if (lines.at(-1) === '') lines.pop()
    for (let index = 0; index < lines.length; index++) {
      const raw = lines[index]!
      const line = raw.endsWith('\r') ? raw.slice(0, -1) : raw
      const match =
        this.isPlain || line.length <= LONG_LINE ? this.first(line) : this.firstInParts(line, found)
      if (match && found.total++ < limit)
        found.matches.push({ line: index + 1, text: line, at: match.index, length: match[0].length })
    }
    return found
  }

  /** Returns the ranges of a line that match, from its first match up to `end`. */
  rangesIn({ text, at, length }: LineMatch, end: number): [start: number, end: number][] {
    const ranges: [number, number][] = length > 0 ? [[at, at + length]] : []
    if (text.length > LONG_LINE) return ranges
    this.line.lastIndex = at + Math.max(length, 1)
    for (let match = this.line.exec(text); match && match.index < end; match = this.line.exec(text)) {
      if (match[0]) ranges.push([match.index, match.index + match[0].length])
      else this.line.lastIndex++
    }
    return ranges
  }

  private first(line: string): RegExpExecArray | null {
    this.line.lastIndex = 0
    return this.line.exec(line)
  }

  /** Searches a long line in overlapping pieces. Matches longer than half of `LONG_LINE` may be missed. */
  private firstInParts(line: string, found: Found): RegExpExecArray | null {
    for (let start = 0; start < line.length; start += LONG_LINE / 2) {
      if (this.spentMs > this.longLinesMs) {
        found.isPartial = true
        return null
      }
      const end = start + LONG_LINE
      const pattern = end < line.length ? this.part : this.line
      const began = performance.now()
      pattern.lastIndex = start
      const match = pattern.exec(line.slice(0, end))
      this.spentMs += performance.now() - began
      if (match) return match
    }
    return null
  }
}

/** Whether a text contains a long line, which always covers at least one of these blocks. */
function hasLongLine(text: string): boolean {
  const block = LONG_LINE / 2
  for (let at = 0; at + block <= text.length; at += block) {
    const end = text.indexOf('\n', at)
    if (end < 0 || end >= at + block) return true
  }
  return false
}

/** Replaces each "$" that means a line end by a pattern that never matches. Escaped and bracketed ones are kept. */
function withoutLineEnd(source: string): string {
  return source.replace(/\\.|\[(?:\\.|[^\]\\])*\]|\$/gs, (part) => (part === '$' ? '(?!)' : part))
}

/** Longer lines are made by programs. `a.*b` would look through all of it after every "a". */
const LONG_LINE = 2000
/** For all long lines of a search, in each thread. */
const LONG_LINES_MS = 1000
/** Looks around or over line ends: then a match in the whole text says nothing about one in a line. */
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

/** A regular expression that is held against single lines, in a search of many files. */
export class LinePattern {
  private readonly line: RegExp
  /** The same for a part of a line that ends before it does. */
  private readonly part: RegExp
  /** Finds texts in which no line can match. */
  private readonly text: RegExp | undefined
  /** Takes no longer in a long line than in many short ones. */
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
   * Counts the lines that match and hands back the first `limit` of them. Answers nothing for a text whose long
   * lines take time, unless it `mayTakeTime`.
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

  /** Where the pattern fits in a line, from its first match up to a place. */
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

  /** A match of up to half of `LONG_LINE` is always found, a longer one perhaps. */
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

/** Every long line fills one of these blocks. */
function hasLongLine(text: string): boolean {
  const block = LONG_LINE / 2
  for (let at = 0; at + block <= text.length; at += block) {
    const end = text.indexOf('\n', at)
    if (end < 0 || end >= at + block) return true
  }
  return false
}

/** "$" stands for itself after a backslash and between brackets; anywhere else nothing can match it now. */
function withoutLineEnd(source: string): string {
  return source.replace(/\\.|\[(?:\\.|[^\]\\])*\]|\$/gs, (part) => (part === '$' ? '(?!)' : part))
}

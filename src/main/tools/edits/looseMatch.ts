import { compareLines } from '../../../shared/text/diff/compareLines'
import { literalPattern } from '../../base/text/literalPattern'
import { indentOf } from '../../workspace/files/lines'

interface Place {
  start: number
  end: number
  /** Converts the indentation of the fragment to that of the text. */
  toIndent: (indent: string) => string
}

const LINE_NUMBER = /^\s*\d+(?:\t|[:|→] ?)/
const DOUBLE_QUOTES = /["“”]/g
const SINGLE_QUOTES = /['‘’]/g
/** A space, and the wider, narrower and non-breaking ones that look like it. */
const SPACES = /[ \u00a0\u2002-\u200a\u202f\u3000]/g

/**
 * Finds the only place that matches a fragment despite small differences: trailing spaces, empty lines around it,
 * another indentation, straight instead of curly quotes, plain instead of non-breaking spaces, or copied line numbers.
 * The replacement is adapted to the indentation, quotes and spaces of the text. Line endings have to be "\n".
 */
export function looseMatch(text: string, fragment: string, replacement: string) {
  const given = [fragment, replacement]
  const forms = [given, given.map(withoutNumbers)].flatMap((form) => [form, form.map(withoutEmptyEnds)])
  for (const form of forms) {
    const [old = [], fresh = []] = form.map((part) => part.split('\n'))
    if (!old.some((line) => line.trim())) continue
    const [place, other] = findPlaces(old, fresh, text)
    if (other) return undefined
    if (place) return { ...place, replacement: adaptReplacement(old, fresh, place, text) }
  }
  return undefined
}

/** Returns the matching places. Stops at two, because the match is ambiguous then. */
function findPlaces(old: string[], fresh: string[], text: string): Place[] {
  const parts = old.map((line) => (line.trim() ? `([ \\t]*)${anyForm(line.trim())}` : '()'))
  const pattern = new RegExp(`(?<![ \\t])${parts.join('[ \\t]*\\n')}`, 'g')
  const places: Place[] = []
  for (let found = pattern.exec(text); found && places.length < 2; found = pattern.exec(text)) {
    pattern.lastIndex = found.index + 1 // matches can overlap
    const [whole, ...indents] = found
    // Spaces in the middle of a line aren't indentation and stay.
    const skipped = found.index > 0 && text[found.index - 1] !== '\n' ? indents[0]!.length : 0
    const toIndent = indentRule(
      old.flatMap((line, index) =>
        line.trim() && (index > 0 || skipped === 0) ? [{ from: indentOf(line), to: indents[index]! }] : [],
      ),
      fresh,
    )
    if (toIndent) places.push({ start: found.index + skipped, end: found.index + whole.length, toIndent })
  }
  return places
}

/**
 * Returns a function that converts the indentation of all lines in the same way: shifted by a constant, or with
 * another step size, such as tabs instead of spaces. Returns undefined if no such conversion fits.
 */
function indentRule(pairs: { from: string; to: string }[], fresh: string[]): Place['toIndent'] | undefined {
  const [first] = pairs
  if (!first || pairs.every(({ from, to }) => from === to)) return (indent) => indent
  const blank = pairs.some(({ to }) => to.includes('\t')) ? '\t' : ' '
  const second = pairs.find(({ from }) => from.length !== first.from.length)
  const ratio = second
    ? (second.to.length - first.to.length) / (second.from.length - first.from.length)
    : blank === ' ' || first.from.includes('\t')
      ? 1
      : first.from
        ? first.to.length / first.from.length
        : 1 / smallestIndent(fresh)
  const toIndent = (indent: string) =>
    blank.repeat(Math.max(0, Math.round(first.to.length + (indent.length - first.from.length) * ratio)))
  return pairs.every(({ from, to }) => toIndent(from) === to) ? toIndent : undefined
}

/**
 * Returns the replacement text. Lines that didn't change are taken from the text; changed ones get its indentation.
 */
function adaptReplacement(
  old: string[],
  fresh: string[],
  { start, end, toIndent }: Place,
  text: string,
): string {
  const there = text.slice(start, end).split('\n')
  const result: string[] = []
  const beginsInLine = start > 0 && text[start - 1] !== '\n'
  let at = 0
  for (const { from, to, newFrom, newTo } of compareLines(old.map(normalizeLine), fresh.map(normalizeLine))) {
    result.push(...there.slice(at, from))
    const replaced = there.slice(from, to)
    for (const [index, line] of fresh.slice(newFrom, newTo).entries()) {
      const isIndented = line.trim() && !(beginsInLine && result.length === 0)
      const indented = (isIndented ? toIndent(indentOf(line)) : '') + line.trimStart()
      result.push(
        replaced.length === newTo - newFrom ? keepUnchangedEnds(replaced[index]!, indented) : indented,
      )
    }
    at = to
  }
  return [...result, ...there.slice(at)].join('\n')
}

/** Takes the unchanged beginning and end of a line from the old line, which keeps its quotes and spaces. */
function keepUnchangedEnds(before: string, line: string): string {
  const [old, fresh] = [normalizeLine(before), normalizeLine(line)]
  const shorter = Math.min(old.length, fresh.length)
  let begin = 0
  while (begin < shorter && old[begin] === fresh[begin]) begin++
  let end = 0
  while (end < shorter - begin && old.at(-1 - end) === fresh.at(-1 - end)) end++
  return before.slice(0, begin) + line.slice(begin, fresh.length - end) + before.slice(old.length - end)
}

/** Returns a line with straight quotes, plain spaces, and no trailing ones. Positions in the line stay the same. */
function normalizeLine(line: string): string {
  return line.trimEnd().replace(DOUBLE_QUOTES, '"').replace(SINGLE_QUOTES, "'").replace(SPACES, ' ')
}

function anyForm(text: string): string {
  return literalPattern(text)
    .replace(SPACES, SPACES.source)
    .replace(SINGLE_QUOTES, SINGLE_QUOTES.source)
    .replace(DOUBLE_QUOTES, DOUBLE_QUOTES.source)
}

function smallestIndent(lines: string[]): number {
  return Math.min(...lines.map((line) => indentOf(line).length || Infinity))
}

function withoutNumbers(part: string): string {
  const lines = part.split('\n')
  const areNumbered = lines.every((line) => !line.trim() || LINE_NUMBER.test(line))
  return areNumbered ? lines.map((line) => line.replace(LINE_NUMBER, '')).join('\n') : part
}

function withoutEmptyEnds(part: string): string {
  return part.replace(/^(?:[ \t]*\n)+/, '').replace(/(?:\n[ \t]*)+$/, '')
}

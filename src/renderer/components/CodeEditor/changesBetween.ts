import { compareLines } from '../../../shared/text/diff/compareLines'
import { splitLines } from '../../../shared/text/splitLines'
import { commonEnds } from './commonEnds'

/** Replaces the characters from `start` up to but not including `end`. */
interface TextChange {
  start: number
  end: number
  text: string
}

/**
 * Returns the changes between two texts, compared line by line. Unchanged text is left alone, so that markers
 * beside it stay in place.
 */
export function changesBetween(before: string, after: string): TextChange[] {
  const lines = splitLines(before)
  const newLines = splitLines(after)
  const starts = [0]
  for (const line of lines) starts.push(starts.at(-1)! + line.length)
  const changes: TextChange[] = []
  const add = (from: number, to: number, text: string) => {
    const start = starts[from]!
    const last = changes.at(-1)
    const same = commonEnds(before.slice(start, starts[to]), text)
    const change = {
      start: start + same.start,
      end: starts[to]! - same.end,
      text: text.slice(same.start, text.length - same.end),
    }
    if (last?.end === change.start) Object.assign(last, { end: change.end, text: last.text + change.text })
    else changes.push(change)
  }
  for (const { from, to, newFrom, newTo } of compareLines(lines, newLines)) {
    const inBoth = Math.min(to - from, newTo - newFrom)
    for (let at = 0; at < inBoth; at++) add(from + at, from + at + 1, newLines[newFrom + at]!)
    if (from + inBoth < to || newFrom + inBoth < newTo)
      add(from + inBoth, to, newLines.slice(newFrom + inBoth, newTo).join(''))
  }
  return changes
}

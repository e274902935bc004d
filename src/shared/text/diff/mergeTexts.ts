import { compareLines } from './compareLines'
import { splitLines } from '../splitLines'

/**
 * Merges two changed versions of a text. Returns undefined when both changed the same lines, unless `otherWins` is set:
 * then those lines are taken from `other`.
 */
export function mergeTexts(text: string, one: string, other: string, otherWins = false): string | undefined {
  const lines = splitLines(text)
  const editsIn = (changed: string) => {
    const theirs = splitLines(changed)
    return compareLines(lines, theirs).map((edit) => ({
      ...edit,
      text: theirs.slice(edit.newFrom, edit.newTo).join(''),
    }))
  }
  const others = editsIn(other)
  const isFree = ({ from, to }: { from: number; to: number }) =>
    !otherWins || !others.some((edit) => from < edit.to && edit.from < to)
  const edits = [...editsIn(one).filter(isFree), ...others]
  let merged = ''
  let done = 0
  let insertedAt: number | undefined
  for (const edit of edits.sort((a, b) => a.from - b.from || a.to - b.to)) {
    const isInsertion = edit.from === edit.to
    // The order of two insertions at the same place is unknown.
    if (edit.from < done || (isInsertion && edit.from === insertedAt && !otherWins)) return undefined
    merged += lines.slice(done, edit.from).join('') + edit.text
    done = edit.to
    if (isInsertion) insertedAt = edit.from
  }
  return merged + lines.slice(done).join('')
}

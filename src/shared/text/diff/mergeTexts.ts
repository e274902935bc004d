import { compareLines } from './compareLines'
import { splitLines } from '../splitLines'

/** The text with what both have changed in it; undefined when they changed the same lines. */
export function mergeTexts(text: string, one: string, other: string): string | undefined {
  const lines = splitLines(text)
  const edits = [one, other].flatMap((text) => {
    const theirs = splitLines(text)
    return compareLines(lines, theirs).map((edit) => ({
      ...edit,
      text: theirs.slice(edit.newFrom, edit.newTo).join(''),
    }))
  })
  let merged = ''
  let done = 0
  let insertedAt: number | undefined
  for (const edit of edits.sort((a, b) => a.from - b.from || a.to - b.to)) {
    const isInsertion = edit.from === edit.to
    // Of two insertions at one place nobody knows which comes first.
    if (edit.from < done || (isInsertion && edit.from === insertedAt)) return undefined
    merged += lines.slice(done, edit.from).join('') + edit.text
    done = edit.to
    if (isInsertion) insertedAt = edit.from
  }
  return merged + lines.slice(done).join('')
}

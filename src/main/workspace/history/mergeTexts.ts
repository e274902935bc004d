import { diffArrays } from 'diff'
import { splitLines } from '../files/lines'

/** Two texts that have little in common could keep the program busy for long. */
const LONGEST_COMPARISON_MS = 500

/** The lines `from` to `to` of a text (the last one excluded) become these. */
interface Edit {
  from: number
  to: number
  lines: string[]
}

/** The text with what both have changed in it; undefined when they changed the same lines. */
export function mergeTexts(text: string, one: string, other: string): string | undefined {
  const lines = splitLines(text)
  const ours = editsOf(lines, splitLines(one))
  const theirs = editsOf(lines, splitLines(other))
  if (!ours || !theirs) return undefined
  let merged = ''
  let done = 0
  let insertedAt: number | undefined
  for (const edit of [...ours, ...theirs].sort((a, b) => a.from - b.from || a.to - b.to)) {
    const isInsertion = edit.from === edit.to
    // Of two insertions at one place nobody knows which comes first.
    if (edit.from < done || (isInsertion && edit.from === insertedAt)) return undefined
    merged += lines.slice(done, edit.from).join('') + edit.lines.join('')
    done = edit.to
    if (isInsertion) insertedAt = edit.from
  }
  return merged + lines.slice(done).join('')
}

/** In order, with unchanged lines between them; undefined when comparing takes too long. */
function editsOf(before: string[], after: string[]): Edit[] | undefined {
  const parts = diffArrays(before, after, { timeout: LONGEST_COMPARISON_MS })
  if (!parts) return undefined
  const edits: Edit[] = []
  let edit: Edit | undefined
  let at = 0
  for (const { added, removed, value } of parts) {
    if (added || removed) {
      if (!edit) edits.push((edit = { from: at, to: at, lines: [] }))
      if (removed) edit.to = at + value.length
      else edit.lines = value
    } else edit = undefined
    if (!added) at += value.length
  }
  return edits
}

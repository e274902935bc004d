/*
 * Turns the line-by-line comparison of two texts into counts and a single hunk, which can then be
 * printed as a patch. Unchanged lines before the first change are counted but left out of the
 * hunk; those after it are all kept, even between distant changes.
 */
import { computeLineDiff } from './computeLineDiff'

/** The difference between two texts: at most one hunk, from the first change to the end. */
export interface Diff {
  hunks: DiffHunk[]
  stats: { additions: number; deletions: number; unchanged: number }
}

interface DiffHunk {
  /** Lines are counted from 1. */
  oldStart: number
  oldLines: number
  newStart: number
  newLines: number
  lines: DiffHunkLine[]
}

interface DiffHunkLine {
  type: 'added' | 'removed' | 'unchanged'
  /**
   * Undefined for an added line, whose number in the comparison is 0.
   */
  oldLineNumber?: number
  newLineNumber?: number
  /** Without its line feed. */
  content: string
}

const types = { add: 'added', del: 'removed', equal: 'unchanged' } as const
const prefixes = { added: '+', removed: '-', unchanged: ' ' }

export function computeDiff(oldText: string, newText: string): Diff {
  // Only line feeds split the texts, so a carriage return stays in the content and a changed line
  // ending counts as a changed line.
  const lines = computeLineDiff(oldText.split('\n'), newText.split('\n')).map(
    ({ type, content, oldNo, newNo }): DiffHunkLine => ({
      type: types[type],
      oldLineNumber: oldNo || undefined,
      newLineNumber: newNo || undefined,
      content,
    }),
  )
  const count = (of: DiffHunkLine[], type: DiffHunkLine['type']) =>
    of.filter((line) => line.type === type).length
  const [additions, deletions] = [count(lines, 'added'), count(lines, 'removed')]
  const stats = { additions, deletions, unchanged: lines.length - additions - deletions }
  const first = lines.findIndex(({ type }) => type !== 'unchanged')
  if (first < 0) return { hunks: [], stats }
  const changed = lines.slice(first)
  // All lines before the first change are equal, so the hunk starts at the same number in both
  // texts. From a, b, c to a, x, c, first is 1 and start is 2; the hunk holds b, x and c, so each
  // side has 3 - 1 = 2 lines.
  const start = first + 1
  const hunk = {
    oldStart: start,
    oldLines: changed.length - additions,
    newStart: start,
    newLines: changed.length - deletions,
    lines: changed,
  }
  return { hunks: [hunk], stats }
}

/** Formats the hunks as a patch without file headers. */
export function formatUnifiedDiff({ hunks }: Diff): string {
  return hunks
    .flatMap(({ oldStart, oldLines, newStart, newLines, lines }) => [
      `@@ -${oldStart},${oldLines} +${newStart},${newLines} @@`,
      ...lines.map(({ type, content }) => prefixes[type] + content),
    ])
    .join('\n')
}

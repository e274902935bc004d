/*
 * Checks the diff in three ways: by its counts, by its formatted patch, and by applying its hunks
 * to the old text, which must give back the new one exactly.
 */
import { expect, it } from 'vitest'
import { computeDiff, type Diff, formatUnifiedDiff } from './computeDiff'

/** Applies the changes to the old text and returns the new one. */
function applyDiff(text: string, { hunks }: Diff): string {
  const old = text.split('\n')
  let at = 0
  const lines = hunks.flatMap((hunk) => {
    // Hunks count lines from 1, so the index of a hunk's first line is oldStart - 1. For an added
    // last line, as from a to a, b, oldStart is 2 and oldLines 0: one line is copied and none
    // skipped.
    const before = old.slice(at, hunk.oldStart - 1)
    at = hunk.oldStart - 1 + hunk.oldLines
    return [...before, ...hunk.lines.filter(({ type }) => type !== 'removed').map(({ content }) => content)]
  })
  return [...lines, ...old.slice(at)].join('\n')
}

// The counts are additions, deletions and unchanged lines, in the order of the fields in stats. An
// empty text still has one empty line, so going from it to x removes one line and adds one.
it.each([
  ['a\nb', 'a\nb', [0, 0, 2], ''],
  ['', 'x', [1, 1, 0], '@@ -1,1 +1,1 @@\n-\n+x'],
  ['a', 'a\nb', [1, 0, 1], '@@ -2,0 +2,1 @@\n+b'],
  ['a\nb', 'a', [0, 1, 1], '@@ -2,1 +2,0 @@\n-b'],
  ['a\nb\nc\n', 'a\nx\nc\n', [1, 1, 3], '@@ -2,3 +2,3 @@\n-b\n+x\n c\n '],
  ['a\r\nb', 'a\nb', [1, 1, 1], '@@ -1,2 +1,2 @@\n-a\r\n+a\n b'],
  ['1\n2\n3\n4', '2\n3\nx', [1, 2, 2], '@@ -1,4 +1,3 @@\n-1\n 2\n 3\n-4\n+x'],
])(
  'describes the change from %j to %j as one hunk that starts at the first change',
  (before, after, counts, patch) => {
    const diff = computeDiff(before, after)
    expect(Object.values(diff.stats)).toEqual(counts)
    expect(formatUnifiedDiff(diff)).toBe(patch)
    expect(applyDiff(before, diff)).toBe(after)
  },
)

it('numbers the lines of both texts', () => {
  expect(computeDiff('a\nb\nc', 'a\nx\ny\nc').hunks[0]!.lines).toEqual([
    { type: 'removed', oldLineNumber: 2, content: 'b' },
    { type: 'added', newLineNumber: 2, content: 'x' },
    { type: 'added', newLineNumber: 3, content: 'y' },
    { type: 'unchanged', oldLineNumber: 3, newLineNumber: 4, content: 'c' },
  ])
})

it('compares texts of a hundred thousand lines', () => {
  // The lines repeat every 1000, so nearly all of them have many equal lines elsewhere that could
  // be matched wrongly.
  const lines = Array.from({ length: 100_000 }, (_, at) => `${at % 1000}`)
  const [before, after] = [lines.join('\n'), lines.with(50_000, 'x').join('\n')]
  const diff = computeDiff(before, after)
  expect(diff.stats).toEqual({ additions: 1, deletions: 1, unchanged: 99_999 })
  expect(applyDiff(before, diff)).toBe(after)
})

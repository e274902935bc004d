/*
 * Checks the line comparison in two ways: computeLineDiff against a slow but simple reference on
 * random texts, and lineDiff for its counts and its speed.
 */
import { expect, it } from 'vitest'
import { computeLineDiff } from '../text/diff/computeLineDiff'
import { lineDiff } from './lineDiff'

/** Returns the length of the longest common subsequence, computed by the textbook method. */
function commonLength(a: string[], b: string[]): number {
  // best[i][j] is the result for the first i lines of a and the first j of b. Row and column 0
  // stay zero, since an empty text shares nothing.
  const best = Array.from({ length: a.length + 1 }, () => new Array<number>(b.length + 1).fill(0))
  for (let i = 1; i <= a.length; i++)
    for (let j = 1; j <= b.length; j++)
      best[i]![j] =
        a[i - 1] === b[j - 1] ? best[i - 1]![j - 1]! + 1 : Math.max(best[i - 1]![j]!, best[i]![j - 1]!)
  return best[a.length]![b.length]!
}

it('finds the smallest possible set of changes', () => {
  // The fixed seed gives the same texts on every run, so a failing round can be repeated.
  let seed = 7
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  for (let round = 0; round < 3000; round++) {
    // With one to six different letters, lines repeat often, which leaves many possible
    // alignments.
    const letters = 1 + random(6)
    const text = () => Array.from({ length: random(14) }, () => 'abcdef'[random(letters)]!)
    const [before, after] = [text(), text()]
    const lines = computeLineDiff(before, after)
    const without = (type: string) => lines.filter((line) => line.type !== type).map(({ content }) => content)
    expect(without('add')).toEqual(before)
    expect(without('del')).toEqual(after)
    // The more lines stay equal, the fewer are added and removed, so the longest common
    // subsequence gives the smallest diff.
    expect(lines.filter(({ type }) => type === 'equal')).toHaveLength(commonLength(before, after))
  }
})

// Line endings count: "a" and "a\n" differ, which makes one line added and one removed.
it.each([
  ['', 'a\n', 1, 0],
  ['a', 'a\n', 1, 1],
  ['a\r\nb\r\n', 'a\nb\n', 2, 2],
  ['a\nb\n', '', 0, 2],
])('counts changed lines as git does', (original, modified, added, removed) => {
  expect(lineDiff({ original, modified })).toMatchObject({ added, removed })
})

it('compares a file with all lines reordered quickly, and counts it as rewritten', () => {
  // 7919 and 30,000 have no common factor, so each number from 0 to 29,999 occurs exactly once.
  const lines = Array.from({ length: 30_000 }, (_, at) => `${(at * 7919) % 30_000}\n`)
  const change = { original: lines.toSorted().join(''), modified: lines.join('') }
  const begun = performance.now()
  const { added, removed } = lineDiff(change)
  expect(performance.now() - begun).toBeLessThan(2000)
  expect(added).toBe(removed)
})

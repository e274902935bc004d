/*
 * Checks merges of two versions of one base text: separate changes are combined, and conflicting
 * ones either give undefined or, with otherWins, go to the other version.
 */
import { expect, it } from 'vitest'
import { mergeTexts } from './mergeTexts'

const text = 'a\nb\nc\nd\n'

// Each row is merged in both orders, since without otherWins the order of the versions mustn't
// matter.
it.each([
  ['changes at two places', 'A\nb\nc\nd\n', 'a\nb\nc\nD\n', 'A\nb\nc\nD\n'],
  ['changes of neighbouring lines', 'a\nB\nc\nd\n', 'a\nb\nC\nd\n', 'a\nB\nC\nd\n'],
  ['a line before one that goes', 'a\nb\nnew\nc\nd\n', 'a\nb\nd\n', 'a\nb\nnew\nd\n'],
  ['nothing on one side', text, 'x', 'x'],
  ['the same line', 'a\nB\nc\nd\n', 'a\nx\nc\nd\n', undefined],
  ['a line in a part that goes', 'a\nb\nnew\nc\nd\n', 'a\nd\n', undefined],
  ['two new lines at one place', `${text}e\n`, `${text}f\n`, undefined],
])('merges %s', (_, one, other, merged) => {
  expect(mergeTexts(text, one, other)).toBe(merged)
  expect(mergeTexts(text, other, one)).toBe(merged)
})

// Only the conflicting edits of the first version are dropped; its change of d to D survives. Two
// insertions at one place don't overlap, so both stay, the first version's before the other's.
it.each([
  ['the same line', 'a\nB\nc\nD\n', 'a\nx\nc\nd\n', 'a\nx\nc\nD\n'],
  ['a line in a part that goes', 'a\nb\nnew\nc\nD\n', 'a\nd\n', 'a\nD\n'],
  ['two new lines at one place', `${text}e\n`, `${text}f\n`, `${text}e\nf\n`],
])('with otherWins, takes the conflicting part from the other version: %s', (_, one, other, merged) => {
  expect(mergeTexts(text, one, other, true)).toBe(merged)
})

it('returns undefined when merging would take too long', () => {
  // Changes every second line, which gives 100,000 separate edits per version.
  const long = (change: string) =>
    Array.from({ length: 200_000 }, (_, at) => `${at}${at % 2 ? '' : change}\n`)
  const start = performance.now()
  expect(mergeTexts(long('').join(''), long('x').join(''), long('y').join(''))).toBeUndefined()
  expect(performance.now() - start).toBeLessThan(10_000)
})

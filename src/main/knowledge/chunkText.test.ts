/*
 * Checks the positions at which `chunkText` cuts, from empty and blank texts to a surrogate pair
 * at the limit.
 */
import { expect, test } from 'vitest'
import { chunkText } from './chunkText'

const boundsOf = (text: string) => chunkText(text).map(({ startPos, endPos }) => [startPos, endPos])

// Without a mark, a chunk ends after 1000 characters and the next begins 150 earlier, at 850.
// After the blank line the first chunk ends at 12; going back 150 would pass its start, so the
// next begins at 12. An emoji at 999 moves the cut from 1000 to 999.
test.each<[string, string, number[][]]>([
  ['nothing', '', []],
  ['blanks', ' \n'.repeat(900), []],
  ['a short text', '短', [[0, 1]]],
  [
    'a text without any mark',
    '字'.repeat(2500),
    [
      [0, 1000],
      [850, 1850],
      [1700, 2500],
    ],
  ],
  [
    'a blank line near the beginning',
    `${'a'.repeat(10)}\n\n${'b. '.repeat(400)}`,
    [
      [0, 12],
      [12, 1010],
      [860, 1212],
    ],
  ],
  [
    'a sign of two places at the cut',
    `${'字'.repeat(999)}😀${'字'.repeat(100)}`,
    [
      [0, 999],
      [849, 1101],
    ],
  ],
])('splits %s', (_, text, bounds) => {
  expect(boundsOf(text)).toEqual(bounds)
})

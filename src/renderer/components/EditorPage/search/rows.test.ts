/*
 * Tests how hits become rows and how long lines are shortened, on plain data without a store or a
 * page.
 */
import { expect, test } from 'vitest'
import { rowsOf, shownPart } from './rows'

const hit = (path: string, line: number, content = 'cart', marks: [number, number][] = [[0, 4]]) => ({
  ...{ path, name: path.split('/').at(-1)!, line, column: 1 },
  ...{ content, marks },
})
const hits = [hit('/w/a.ts', 1), hit('/w/a.ts', 3), hit('/w/src/shop/b.ts', 2)]

test('lists matches below their file unless it is collapsed', () => {
  const shown = rowsOf(hits, '/w', new Set(['/w/a.ts'])).map((row) =>
    row.kind === 'file' ? `${row.name} ${row.count} ${row.place}` : row.hit.line,
  )
  // The first text ends in a space because a file directly in the open folder has an empty
  // `place`.
  expect(shown).toEqual(['a.ts 2 ', 'b.ts 1 src/shop', 2])
})

// The room is 20 letters. In the last case, 14 wide characters and "cart" measure 18 + 0.7 × 14 =
// 27.8, so the start is cut, while 18 Latin letters in the case before still fit.
test.each([
  ['const cart = cart', [6, 10, 13, 17], 'const [cart] = [cart]'],
  [`${'a'.repeat(40)} cart`, [41, 45], `…${'a'.repeat(9)} [cart]`],
  [`const price = cart`, [14, 18], `const price = [cart]`],
  [`${'价'.repeat(14)}cart`, [14, 18], `…${'价'.repeat(10)}[cart]`],
])('shows the part of %j that contains the match', (content, places, shown) => {
  const marks = places.flatMap((at, index) => (index % 2 ? [] : [[at, places[index + 1]!]])) as [
    number,
    number,
  ][]
  const { text, ranges } = shownPart(hit('/w/a.ts', 1, content, marks), 20)
  // Brackets are inserted from the last range to the first, so that they don't shift the offsets
  // still to come.
  const marked = ranges
    .toReversed()
    .reduce((all, [start, end]) => `${all.slice(0, start)}[${all.slice(start, end)}]${all.slice(end)}`, text)
  expect(marked).toBe(shown)
})

import { expect, test } from 'vitest'
import { shortCount } from './shortCount'

test.each([
  [999, '999'],
  [1000, '1.0k'],
  [999_999, '1000.0k'],
  [2_345_678, '2.3M'],
])('shortens %d to %s', (count, shown) => expect(shortCount(count)).toBe(shown))

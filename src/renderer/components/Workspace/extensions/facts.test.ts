/*
 * Pins compactCount's rounding, including 999,999, which stays in thousands as 1000.0K.
 */
import { expect, test } from 'vitest'
import { compactCount } from './facts'

test.each([
  [999, '999'],
  [1500, '1.5K'],
  [999_999, '1000.0K'],
  [2_345_678, '2.3M'],
])('%d is shown as %s', (count, shown) => expect(compactCount(count)).toBe(shown))

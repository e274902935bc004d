/*
 * Checks grouping and rounding: without a number of decimals 2.5 stays short, with 2 it is padded
 * to 2.50.
 */
import { expect, it } from 'vitest'
import { formatNumber } from './formatNumber'

it.each([
  [0, undefined, '0'],
  [999, undefined, '999'],
  [1000, undefined, '1,000'],
  [-1234567.891, undefined, '-1,234,567.89'],
  [2.5, undefined, '2.5'],
  [2.5, 2, '2.50'],
  [0.004, 2, '0.00'],
])('formats %d with %s decimals as %s', (value, decimals, text) => {
  expect(formatNumber(value, decimals)).toBe(text)
})

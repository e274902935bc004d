/*
 * Checks that formatDuration rounds down and changes units at the right limits.
 */
import { expect, it } from 'vitest'
import { formatDuration } from './formatDuration'

it.each([
  [999, '不足 1 秒'],
  [59_999, '59 秒'],
  [61_000, '1 分 01 秒'],
  [3_600_000, '1 小时 00 分'],
])('formats %i ms as %s', (ms, text) => expect(formatDuration(ms)).toBe(text))

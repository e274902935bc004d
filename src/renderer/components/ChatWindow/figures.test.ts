/*
 * Checks how durations and file sizes are written, mostly next to a change of unit.
 */
import { expect, it } from 'vitest'
import { formatDuration, formatFileSize } from './figures'

it.each([
  [999, '不足 1 秒'],
  [59_999, '59 秒'],
  [61_000, '1 分 01 秒'],
  [3_600_000, '1 小时 00 分'],
])('%i ms are written as %s', (ms, text) => expect(formatDuration(ms)).toBe(text))

// 1536 / 1024 gives 1.5 KB.
it.each([
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1_572_864, '1.5 MB'],
])('%i bytes are written as %s', (bytes, text) => expect(formatFileSize(bytes)).toBe(text))

/*
 * Checks that units change in steps of 1024: 1536 / 1024 is 1.5.
 */
import { expect, it } from 'vitest'
import { formatFileSize } from './formatFileSize'

it.each([
  [1023, '1023 B'],
  [1536, '1.5 KB'],
  [1_572_864, '1.5 MB'],
])('formats %i bytes as %s', (bytes, text) => expect(formatFileSize(bytes)).toBe(text))

/*
 * Checks trimDiff on a long text with a single changed line in its middle.
 */
import { expect, it } from 'vitest'
import { trimDiff } from './trimDiff'

it('keeps only the changed lines of a file and a few around them', () => {
  const lines = Array.from({ length: 1000 }, (_, at) => `第 ${at} 行`)
  const kept = trimDiff({ original: lines.join('\n'), modified: lines.with(500, '改了').join('\n') })
  expect(kept.original.split('\n')).toEqual(lines.slice(497, 504))
  expect(kept.modified.split('\n')).toEqual([...lines.slice(497, 500), '改了', ...lines.slice(501, 504)])
})

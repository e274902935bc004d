/*
 * Checks that brackets and escaped quotes inside strings don't end the JSON early.
 */
import { expect, test } from 'vitest'
import { endOfJson } from './endOfJson'

test('ignores brackets inside strings', () => {
  const text = 'x {"a": "}\\"}", "b": [1]} y'
  expect(text.slice(2, endOfJson(text, 2))).toBe('{"a": "}\\"}", "b": [1]}')
  expect(endOfJson('{"a": "}', 0)).toBe(-1)
})

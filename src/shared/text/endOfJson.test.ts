import { expect, test } from 'vitest'
import { endOfJson } from './endOfJson'

test('a value ends at its own bracket, whatever its strings hold', () => {
  const text = 'x {"a": "}\\"}", "b": [1]} y'
  expect(text.slice(2, endOfJson(text, 2))).toBe('{"a": "}\\"}", "b": [1]}')
  expect(endOfJson('{"a": "}', 0)).toBe(-1)
})

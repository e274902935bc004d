import { expect, test } from 'vitest'
import { commonEnds } from './commonEnds'

test.each([
  ['', '', 0, 0],
  ['same', 'same', 4, 0],
  ['one line', 'one more line', 4, 4],
  ['aaa', 'aa', 2, 0],
  ['abab', 'ab', 2, 0],
  ['x', '', 0, 0],
  ['a😀b', 'a😁b', 1, 1], // both emoji have the same first half
  ['a🀄b', 'a🐄b', 1, 1], // both emoji have the same second half
])('%j and %j', (one, other, start, end) => {
  expect(commonEnds(one, other)).toEqual({ start, end })
  const joined = other.slice(0, start) + one.slice(start, one.length - end) + other.slice(other.length - end)
  expect(joined).toBe(one)
})

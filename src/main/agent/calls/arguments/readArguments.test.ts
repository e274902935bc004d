/*
 * Checks what is recovered from empty, sloppy, doubly encoded, cut-off and non-object argument
 * texts; only the last two kinds count as not whole.
 */
import { expect, it } from 'vitest'
import { readArguments } from './readArguments'

it.each<[string, object, boolean]>([
  ['', {}, true],
  ['null', {}, true],
  ['{"path":"a",}', { path: 'a' }, true],
  [JSON.stringify('{"path":"a"}'), { path: 'a' }, true],
  ['{"path":"a","content":"half of', { path: 'a' }, false],
  ['["a"]', {}, false],
])('reads %j', (text, args, isWhole) => {
  const call = { id: '1', type: 'function', function: { name: 'file-write', arguments: text } } as const
  expect(readArguments(call)).toEqual({ args, isWhole })
})

/*
 * Checks `replaceText` with one table of texts that change and one of refusals, which are
 * recognised by part of their message.
 */
import { expect, test } from 'vitest'
import { replaceText } from './replaceText'

test.each<[string, string, string, string, boolean, string]>([
  ['one place', 'a b c', 'b', 'x', false, 'a x c'],
  ['every place', 'a b a', 'a', '$&', true, '$& b $&'],
  [
    'a fragment over Windows line ends',
    '1\r\n2\r\n3\r\n',
    '1\n2\n',
    'a\nb\nc\n',
    false,
    'a\r\nb\r\nc\r\n3\r\n',
  ],
  ['mixed line ends outside it stay', '1\n2\r\n3\r\n4\r\n', '3\n', '', false, '1\n2\r\n4\r\n'],
  ['a fragment that begins with a line end', 'a\r\nb\r\nc', '\nb', '', false, 'a\r\nc'],
])('%s', (_, text, fragment, replacement, all, expected) => {
  expect(replaceText(text, fragment, replacement, all).text).toBe(expected)
})

// All rows use the text below. In the last one, the fragment is found at the first and at the
// second of three braces: the places overlap but count as two.
test.each([
  ['x', 'y', '未找到 oldString'],
  ['a', 'y', 'oldString 出现 2 处'],
  ['b\n', 'b\r\n', '相同'],
  ['}\n}', 'y', 'oldString 出现 2 处'],
])('refuses %j for %j', (fragment, replacement, message) => {
  expect(() => replaceText('a b\na }\n}\n}', fragment, replacement, false)).toThrow(message)
})

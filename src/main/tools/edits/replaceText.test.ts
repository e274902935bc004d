/*
 * Checks the replacement of a text fragment, first the results and then the refusals. The first
 * table covers exact matches, line ends and copies that differ in whitespace, quotes or line
 * numbers. The second runs against one fixed text and expects an error.
 */
import { expect, test } from 'vitest'
import { replaceText } from './replaceText'

// `$&` has to arrive literally, although `String.replace` would read it as the matched text. In
// the case with mixed line ends, `3\n` is at 4 to 6 once line ends are unified, which is 5 to 8 in
// the original.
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
  [
    'a copy with other indents and ends of lines',
    'function a() {\r\n\tif (b) {  \r\n\t\treturn 1;   \r\n\t}\r\n}\r\n',
    '\n  if (b) {\n    return 1;\n  }\n\n',
    '\n  if (b) {\n    if (c) {\n      return 2;\n    }\n  }\n\n',
    false,
    'function a() {\r\n\tif (b) {  \r\n\t\tif (c) {\r\n\t\t\treturn 2;\r\n\t\t}\r\n\t}\r\n}\r\n',
  ],
  [
    'a copy with a shifted indent',
    '  a:\n    b: 1\n',
    'a:\n  b: 1',
    'a:\n  b: 2\nc: 3',
    false,
    '  a:\n    b: 2\n  c: 3\n',
  ],
  [
    'a copy with straight quotes',
    '他说“你好”，又说“走吧”。',
    '他说"你好"',
    '他说"再见"',
    false,
    '他说“再见”，又说“走吧”。',
  ],
  [
    'a copy with plain instead of non-breaking spaces',
    '第\u00a03\u00a0条　付款\n甲方在 30 日内付款。',
    '第 3 条 付款\n甲方在 30 日内',
    '第 3 条 付款\n甲方在 60 日内',
    false,
    '第\u00a03\u00a0条　付款\n甲方在 60 日内付款。',
  ],
  ['a copy with line numbers', 'a\nb\nc\n', '  2\tb\n  3\tc', '  2\tx\n  3\tc', false, 'a\nx\nc\n'],
])('%s', (_, text, fragment, replacement, all, expected) => {
  expect(replaceText(text, fragment, replacement, all).text).toBe(expected)
})

// `}\n}` occurs at 6 and at 8 and shares the middle bracket, yet counts as two places. `b\n` and
// `b\r\n` are the same once line ends are unified.
test.each([
  ['x', 'y', '未找到 oldString'],
  ['a  \n', 'y', '未找到 oldString'],
  ['a bb', 'y', '最接近的是第 1 行起的内容：\na b'],
  ['x', 'a }', 'newString 已经在第 2 行'],
  ['a', 'y', 'oldString 出现 2 处'],
  ['b\n', 'b\r\n', '相同'],
  ['}\n}', 'y', 'oldString 出现 2 处'],
])('refuses %j for %j', (fragment, replacement, message) => {
  expect(() => replaceText('a b\na }\n}\n}', fragment, replacement, false)).toThrow(message)
})

import { expect, it } from 'vitest'
import { parseJsonLenient } from './parseJsonLenient'

it.each<[string, unknown]>([
  ['{"a": "x\\"y", "b": [1]}', { a: 'x"y', b: [1] }],
  ['[{"title": "加上"导出"按钮", "description": "好"}]', [{ title: '加上"导出"按钮', description: '好' }]],
  [String.raw`{"path": "C:\\a", "say": "他说"好\n"了"}`, { path: 'C:\\a', say: '他说"好\n"了' }],
  ['不是 JSON', undefined],
  ['{"a": "还没', undefined],
  ['', undefined],
])('parses %s', (text, value) => {
  expect(parseJsonLenient(text)).toEqual(value)
})

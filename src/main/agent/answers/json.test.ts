/*
 * Checks smartJsonParse from both sides: what it must recover from untidy answers, and what it
 * must refuse rather than return in part.
 */
import { expect, test } from 'vitest'
import { smartJsonParse } from './json'

/**
 * Holds a fence, an address with // and a real comment; inside a JSON string all three must come
 * through untouched.
 */
const readme = '# 用法\n```js\nfetch("http://a.cn/x") // 注释\n```\n'

test.each<[string, string, unknown]>([
  ['plain', '{"a": 1}', { a: 1 }],
  ['a byte-order mark', '\uFEFF{"a": 1}', { a: 1 }],
  ['a list stays a list', '[{"a": 1}]', [{ a: 1 }]],
  ['a fence around it, prose around the fence', '结果：\n```json\n{"a": 1}\n```\n以上 {完}', { a: 1 }],
  ['prose around it', '结果是 {"a": {"b": 1}}，请看', { a: { b: 1 } }],
  ['a fence inside a string', JSON.stringify({ content: readme }), { content: readme }],
  [
    'syntax errors of every kind beside an address and a fence',
    `{ path: 'a.md', /* 说明 */ "content": "见 http://a.cn//b /* 不是注释 */ \`\`\`js\nx\n\`\`\` it's", } // 完`,
    { path: 'a.md', content: "见 http://a.cn//b /* 不是注释 */ ```js\nx\n``` it's" },
  ],
  [
    'quotes and backslashes',
    String.raw`{'a': 'say "hi" \'x\'', "b": "\d+\.js", c: "\u4f60\n"}`,
    { a: `say "hi" 'x'`, b: String.raw`\d+\.js`, c: '你\n' },
  ],
  ['values', '{a: -1.5e3, b: true, c: null, d: [], e: {},}', { a: -1500, b: true, c: null, d: [], e: {} }],
])('reads %s', (_name, text, data) => {
  expect(smartJsonParse(text)).toEqual({ success: true, data })
})

// An inner object that happens to be complete must not stand in for the whole: of {"edit": {"a":
// 1}, "content": {"b": 2} neither {"a": 1} nor {"b": 2} may come back.
test.each([
  ['', ''],
  ['cut off inside a string', '{"path": "a.js", "content": "function a() { return 1 }'],
  ['cut off between values', '{"edit": {"a": 1}, "content": {"b": 2}'],
  ['cut off behind a fence', '{"content": "```json\\n{\\"a\\": 1}\\n``` und'],
  ['two values', '{"a": 1}{"b": 2}'],
  ['prose', '没有 JSON'],
  ['code', '{ return a + b }'],
])('rejects invalid or incomplete JSON: %s', (_name, text) => {
  const result = smartJsonParse(text)
  expect(result.success).toBe(false)
  // The s flag lets the reason run over several lines.
  expect(result).toHaveProperty('error', expect.stringMatching(/^JSON 解析失败: .+\n原始内容: /s))
})

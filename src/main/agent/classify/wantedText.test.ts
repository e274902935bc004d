/*
 * Checks when an answer already is the text or code that a goal wants. The article has 16
 * characters, above the minimum of ten for a text, but no code fence, so it never passes as code.
 */
import { expect, it } from 'vitest'
import { isWantedCode, isWantedText } from './wantedText'

const article = '闭包是函数和它的词法环境的组合。'
const snippet = '```js\nconst a = 1\n```'

it.each([
  ['写一篇介绍闭包的文章', article, true],
  ['帮我写个朋友圈文案', article, true],
  ['写一份周报', '', false],
  ['写一篇介绍闭包的文章，保存到 a.md', article, false],
  ['做一个网页', article, false],
  ['把周报发给老板', article, false],
])('%s with %j is done: %s', (goal, answer, expected) => {
  expect(isWantedText(goal, answer)).toBe(expected)
})

it.each([
  ['写一个冒泡排序函数', snippet, true],
  ['写一个冒泡排序函数', article, false],
  ['写一个脚本，读取 CSV', snippet, false],
])('%s with %j holds the code: %s', (goal, answer, expected) => {
  expect(isWantedCode(goal, answer)).toBe(expected)
})

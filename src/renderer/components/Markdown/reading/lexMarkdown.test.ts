/*
 * Checks how lexMarkdown reads Chinese text by writing its tokens as one string, with everything
 * but plain text in angle brackets.
 */
import type { MarkedToken } from 'marked'
import { expect, it } from 'vitest'
import { lexMarkdown } from './lexMarkdown'

const marked = (tokens: MarkedToken[]): string =>
  tokens
    .map((token) => {
      // Paragraphs dissolve into their content, so the expected strings show inline tokens
      // directly.
      if (token.type === 'paragraph') return marked(token.tokens as MarkedToken[])
      // Other tokens show their source and aren't entered: bold text keeps its asterisks, and the
      // gap between two blocks appears as a space token.
      return token.type === 'text' ? token.text : `<${token.type} ${token.raw}>`
    })
    .join('')

it.each([
  ['**注意：**请先备份', '<strong **注意：**>请先备份'],
  ['把**“重要”**的**API（接口）**留着', '把<strong **“重要”**>的<strong **API（接口）**>留着'],
  ['2**3 和 a * b', '2**3 和 a * b'],
  ['约 5~10 天，3~5 人，~~不急~~', '约 5~10 天，3~5 人，<del ~~不急~~>'],
  ['装 react@19.0.0，问 a@b.cn', '装 react@19.0.0，问 <link a@b.cn>'],
  [
    '见脚注[^1]\n\n[^1]: 样本只有十二人，不能推广。',
    '见脚注[^1]<space \n\n>[^1]: 样本只有十二人，不能推广。',
  ],
  [String.raw`装在 [C:\Program Files\Node] 里`, String.raw`装在 [C:\Program Files\Node] 里`],
  ['见 https://example.com/a，然后', '见 <link https://example.com/a>，然后'],
])('parses Chinese text: %s', (text, wanted) => {
  expect(marked(lexMarkdown(text))).toBe(wanted)
})

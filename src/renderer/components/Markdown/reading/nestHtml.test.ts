/*
 * Parses each sample, nests its HTML and compares the result with a short notation, `{tag
 * attributes:content}`. Blocks are nested first; the inline tags of a paragraph are nested only
 * when that paragraph is described.
 */
import { expect, it } from 'vitest'
import { lexMarkdown, type MarkdownToken } from './lexMarkdown'
import { nestTokens, type HtmlElement } from './nestHtml'

type Part = MarkdownToken | HtmlElement<MarkdownToken>

const describeParts = (parts: Part[]): string =>
  parts
    .map((part) => {
      if (part.type === 'element') {
        const attributes = Object.entries(part.attributes).map(([name, value]) => ` ${name}=${value}`)
        return `{${part.tag}${attributes.join('')}:${describeParts(part.children)}}`
      }
      // nestTokens doesn't look inside paragraphs, so their tokens need a call of their own. "按
      // <kbd>Ctrl</kbd>" is a single paragraph at first, and gets its kbd element here.
      if (part.type === 'paragraph') return describeParts(nestTokens(part.tokens as MarkdownToken[]))
      // Tokens without a text, such as the space between blocks, add nothing.
      return 'text' in part ? part.text : ''
    })
    .join('')

it.each([
  ['按 <kbd>Ctrl</kbd>', '按 {kbd:Ctrl}'],
  [
    '<p align="center" onclick="x()" style="color:red">\n  <img src="https://a.cn/x" width=40 onerror=x>\n</p>',
    '{p align=center:{img src=https://a.cn/x width=40:}}',
  ],
  ['<details><summary>多</summary>\n\n**里面**\n\n</details>\n\n外面', '{details:{summary:多}里面}外面'],
  ['<a href="javascript:x()">甲</a> <a href=https://a.cn>乙</a>', '{a:甲} {a href=https://a.cn:乙}'],
  ['<script>x()</script>', '<script>x()</script>'],
  ['看 <script>x()</script> 与 Map<string>', '看 <script>x()</script> 与 Map<string>'],
  ['a</b> <b>没有结束', 'a {b:没有结束}'],
  ['<!-- 注 -->\n\n甲', '甲'],
  [
    '<picture>\n  <source media="(prefers-color-scheme: dark)" srcset="b.svg">\n  <img src="a.svg">\n</picture>',
    '{img src=a.svg:}',
  ],
])('%s', (text, wanted) => {
  // Line breaks and the blanks around them are dropped, so the indentation inside a sample doesn't
  // matter.
  expect(describeParts(nestTokens(lexMarkdown(text))).replace(/\s*\n\s*/g, '')).toBe(wanted)
})

/*
 * Compares the rendered HTML of short texts with exact strings, so even a changed line break
 * between blocks fails. Most rows cover a rule in which the output differs from usual markdown,
 * such as bullets for numbered lists.
 */
import { expect, it } from 'vitest'
import { renderMarkdown } from './renderMarkdown'

/**
 * The index is separate because it doesn't follow from the label: `[reference:0]` has index 0 and
 * label `[1]`, but `[citation:2]` has index 2 and label `[2]`.
 */
const mark = (index: number, label: string) =>
  `<span class="ref-citation" data-ref-idx="${index}"><span class="ref-citation-text">${label}</span></span>`

it.each([
  ['', ''],
  ['# 一\n#### 四', '<h1>一</h1>\n<p>#### 四</p>'],
  ['第一行\n第**二**行', '<p>第一行</p>\n<p>第<strong>二</strong>行</p>'],
  ['1. 甲\n2. 乙', '<ul><li>甲</li><li>乙</li></ul>'],
  [
    '- [ ] 甲\n- [x] 乙',
    '<ul class="task-list"><li class="task-item"><span class="task-checkbox">☐</span>甲</li><li class="task-item task-checked"><span class="task-checkbox">☑</span>乙</li></ul>',
  ],
  ['> 甲\n> 乙', '<blockquote>甲<br>乙</blockquote>'],
  ['my_var_name 和 _词_', '<p>my_var_name 和 <em>词</em></p>'],
  ['`<div>a_b_c</div>`', '<p><code>&lt;div&gt;a_b_c&lt;/div&gt;</code></p>'],
  [
    '<div>\n**甲**\n</div>\n\n<b onclick="x">',
    '<p><strong>甲</strong></p>\n\n<p>&lt;b onclick=&quot;x&quot;&gt;</p>',
  ],
  ['[甲](ftp://a.cn) [乙](javascript:alert)', '<p>甲 乙</p>'],
  ['[甲](https://a.cn/a_b_c)', '<p><a href="https://a.cn/a_b_c" target="_blank" rel="noreferrer">甲</a></p>'],
  ['见[1]', `<p>见${mark(0, '[1]')}</p>`],
  ['[reference:0] [citation:2]', `<p>${mark(0, '[1]')} ${mark(2, '[2]')}</p>`],
  ['x[1] [0] [1]:', '<p>x[1] [0] [1]:</p>'],
  ['#!/bin/sh\n甲', '<p>甲</p>'],
  [
    '| | 价 |\n|---|---|\n| 苹果 |',
    '<table><thead><tr><th></th><th>价</th></tr></thead><tbody><tr><td>苹果</td><td></td></tr></tbody></table>',
  ],
])('renders %j', (text, html) => {
  expect(renderMarkdown(text)).toBe(html)
})

it('doesn’t format tables in a growing text', () => {
  // The second argument selects the simple form, in which each written line becomes a paragraph.
  expect(renderMarkdown('| a |\n|---|', true)).toBe('<p>| a |</p>\n<p>|---|</p>')
})

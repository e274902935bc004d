/*
 * Tests the reading of Markdown at two levels: whole texts into sections, and single texts into
 * inline runs. Each table row holds an input and its complete expected result, so an extra section
 * or run fails the case as well. The two tables don't depend on each other.
 */
import { expect, it } from 'vitest'
import { parseInlineRuns, type InlineRun } from '../textMarks'
import { markdownToDocxSections } from './markdownSections'

// Several cases cover two rules at once. The repeated title ends in `\r` the first time, and the
// same title at level 2 must stay. The second row of dashes in the table is data, because the
// alignment is already known. The numbers 7 and 8 count up and are removed, while `80: x` stands
// between lines without numbers and is kept.
it.each([
  ['nothing', ' \n\n', []],
  [
    'headings, one of them told twice',
    '# 标题\r\n# 标题\n## 标题\n###### **六**',
    [
      { type: 'heading', text: '标题', level: 1 },
      { type: 'heading', text: '标题', level: 2 },
      { type: 'heading', text: '六', level: 6 },
    ],
  ],
  [
    'a table with empty cells in their columns',
    '| a | b | c |\n|---|:-:|--:|\n| 1 |  | x\\|y |\n| - | - | - |\n后文',
    [
      {
        type: 'table',
        headers: ['a', 'b', 'c'],
        rows: [
          ['1', '', 'x|y'],
          ['-', '-', '-'],
        ],
        alignment: ['left', 'center', 'right'],
      },
      { type: 'paragraph', text: '后文' },
    ],
  ],
  [
    'lists with their depth and numbers',
    '- 一\n  - 二\n    1. 三\n\n* [ ] 四\n正文',
    [
      { type: 'list-item', items: ['一', '  二', '    1. 三'] },
      { type: 'list-item', items: ['☐ 四'] },
      { type: 'paragraph', text: '正文' },
    ],
  ],
  [
    'code with its own numbers, and without those of an editor',
    '```Python\n7: def f():\n8:     return 1\n```\n````md\n```js\n80: x\n```\n````\n```\nopen',
    [
      { type: 'code-block', text: 'def f():\n    return 1', language: 'python' },
      { type: 'code-block', text: '```js\n80: x\n```', language: 'md' },
      { type: 'code-block', text: 'open' },
    ],
  ],
  [
    'links, images, quotes and rules',
    '见 [文档](docs/a.md) 与 `[x](y)`\n![图](data:image/png;base64,AA==)\n![](a.png)\n> 引用\n---',
    [
      { type: 'paragraph', text: '见 文档 (docs/a.md) 与 `[x](y)`' },
      { type: 'image', text: '图', imageData: 'data:image/png;base64,AA==', imageType: 'image/png' },
      { type: 'image', text: '图片', url: 'a.png' },
      { type: 'quote', text: '引用' },
      { type: 'divider' },
    ],
  ],
])('reads %s', (_, markdown, expected) => {
  // `toEqual` ignores properties that are undefined, so code without a language matches an object
  // that lacks the key.
  expect(markdownToDocxSections(markdown)).toEqual(expected)
})

// The last cases must come back as one run without marks: names with underscores, products with
// spaced asterisks, lines to fill in and masked phone numbers.
it.each([
  ['', [{ text: '' }]],
  ['**重点**内容', [{ text: '重点', bold: true }, { text: '内容' }]],
  ['***两者***', [{ text: '两者', bold: true, italic: true }]],
  ['用 `a_b_c`', [{ text: '用 ' }, { text: 'a_b_c', code: true }]],
  ['max_retry_count 为 3 * 4 * 5', [{ text: 'max_retry_count 为 3 * 4 * 5' }]],
  ...['签字：________', '日期：____年__月__日', '138****5678 或 139****1234'].map(
    (text): [string, InlineRun[]] => [text, [{ text }]],
  ),
])('takes the marks of %j', (text, runs) => {
  expect(parseInlineRuns(text)).toEqual(runs)
})

/*
 * Tests how Markdown is read in two stages. The first table checks how markdownToDocxSections
 * splits a text into sections such as headings, lists and tables. Inline marks mostly stay in
 * their text there, and the second table checks how parseInlineRuns turns them into formatted
 * runs. Both compare the complete result, so an extra section or run fails a case as well.
 */
import { expect, it } from 'vitest'
import { parseInlineRuns, type InlineRun } from '../../text/textMarks'
import { markdownToDocxSections } from './markdownToDocxSections'

// Each case has a name, the Markdown and the expected sections. A heading that repeats the one
// before it is dropped only at the same level, so "## 标题" stays after "# 标题". List items encode
// their depth as two spaces for each level and keep numbers but not bullets. Line numbers are
// removed from code if they run on, as 7 and 8 do, but the 80 inside the nested fence stays. A
// line of dashes makes a heading of "1.2 背景" but a divider after a finished sentence or a contract
// field.
it.each([
  ['nothing', ' \n\n', []],
  [
    'headings, one of them repeated',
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
    '- 一\n  - 二\n    1. 三\n\n* [ ] 四\n\n  * 五\n正文',
    [
      { type: 'list-item', items: ['一', '  二', '    1. 三'] },
      { type: 'list-item', items: ['☐ 四'] },
      { type: 'list-item', items: ['  五'] },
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
    'code between tildes and inside a list, as it stands',
    '1. 安装\n   ```bash\n   # 注释\n     npm i\n   ```\n2. 运行\n~~~yaml\n# 甲\n```\n~~~',
    [
      { type: 'list-item', items: ['1. 安装'] },
      { type: 'code-block', text: '# 注释\n  npm i', language: 'bash' },
      { type: 'list-item', items: ['2. 运行'] },
      { type: 'code-block', text: '# 甲\n```', language: 'yaml' },
    ],
  ],
  [
    'a table without bars at its sides',
    '品名 | 数量 |\n--- | ---:\n键盘 | \n | 2\n管道 a | b',
    [
      {
        type: 'table',
        headers: ['品名', '数量'],
        rows: [['键盘'], ['', '2'], ['管道 a', 'b']],
        alignment: ['left', 'right'],
      },
    ],
  ],
  [
    'a bar that makes no table',
    '甲 | 乙\n丙 | 丁',
    [
      { type: 'paragraph', text: '甲 | 乙' },
      { type: 'paragraph', text: '丙 | 丁' },
    ],
  ],
  [
    'headings that are underlined, unlike the ends of texts',
    '标题\n====\n## 概述 ##\n\n1.2 背景\n---\n正文完。\n---\n\n甲方：张伟\n---\n\n此致\n敬礼\n---',
    [
      { type: 'heading', text: '标题', level: 1 },
      { type: 'heading', text: '概述', level: 2 },
      { type: 'heading', text: '1.2 背景', level: 2 },
      { type: 'paragraph', text: '正文完。' },
      { type: 'divider' },
      { type: 'paragraph', text: '甲方：张伟' },
      { type: 'divider' },
      { type: 'paragraph', text: '此致' },
      { type: 'paragraph', text: '敬礼' },
      { type: 'divider' },
    ],
  ],
  [
    'the further lines of an item, and what stands behind a list',
    '1. 期限\n   三年\n\n   可续签\n2. 报酬\n\n甲方：\n乙方：\n- 一\n\t- 二\n\n\n    正文',
    [
      { type: 'list-item', items: ['1. 期限\n三年\n可续签', '2. 报酬'] },
      { type: 'paragraph', text: '甲方：' },
      { type: 'paragraph', text: '乙方：' },
      { type: 'list-item', items: ['一', '  二'] },
      { type: 'paragraph', text: '正文' },
    ],
  ],
  [
    'backslashes before marks, and those of folders',
    '\\# 不是标题\n1\\. 不是列表\n放在 C:\\-a\\_b 与 `\\-`',
    [
      { type: 'paragraph', text: '# 不是标题' },
      { type: 'paragraph', text: '1. 不是列表' },
      { type: 'paragraph', text: '放在 C:\\-a\\_b 与 `\\-`' },
    ],
  ],
  [
    'links, images, quotes and rules',
    '见 [文档](docs/a.md) 与 `[x](y)`\n![图](data:image/png;base64,AA==)\n![](a.png)\n> 引用\n---',
    [
      { type: 'paragraph', text: '见 [文档](docs/a.md) 与 `[x](y)`' },
      { type: 'image', text: '图', imageData: 'data:image/png;base64,AA==', imageType: 'image/png' },
      { type: 'image', text: '图片', url: 'a.png' },
      { type: 'quote', text: '引用' },
      { type: 'divider' },
    ],
  ],
])('reads %s', (_, markdown, expected) => {
  // toEqual ignores properties that are undefined, so a section may carry an unset language or url
  // and still match.
  expect(markdownToDocxSections(markdown)).toEqual(expected)
})

// Each case has a text and its expected runs. Many guard characters that only look like marks:
// underscores within names, asterisks between spaced numbers, and backslashes in folder paths.
// Adjacent text without formatting has to come back as one run. A relative link can't be followed
// from a document, so its target is expected in parentheses after the text. The last three texts,
// with blanks to fill in and masked numbers, must come back unchanged, so their expected runs are
// built from the texts themselves.
it.each([
  ['', [{ text: '' }]],
  ['**重点**内容', [{ text: '重点', bold: true }, { text: '内容' }]],
  ['***两者***', [{ text: '两者', bold: true, italic: true }]],
  ['用 `a_b_c`', [{ text: '用 ' }, { text: 'a_b_c', code: true }]],
  ['\\*注\\* 与 **5\\*3**', [{ text: '*注* 与 ' }, { text: '5*3', bold: true }]],
  ['D:\\_a\\_b，**重点**', [{ text: 'D:\\_a\\_b，' }, { text: '重点', bold: true }]],
  ['max_retry_count 为 3 * 4 * 5', [{ text: 'max_retry_count 为 3 * 4 * 5' }]],
  [
    '见[官网 **首页**](https://a.cn/x_(1) "题")、[条款](a.md)与<https://b.cn>',
    [
      { text: '见' },
      { text: '官网 ', link: 'https://a.cn/x_(1)' },
      { text: '首页', bold: true, link: 'https://a.cn/x_(1)' },
      { text: '、' },
      { text: '条款 (a.md)' },
      { text: '与' },
      { text: 'https://b.cn', link: 'https://b.cn/' },
    ],
  ],
  ['图![一](my a.png)', [{ text: '图' }, { text: '一', image: 'my a.png' }]],
  [
    '运行 __init__.py 或 __main__，__重点__',
    [{ text: '运行 __init__.py 或 __main__，' }, { text: '重点', bold: true }],
  ],
  ...['签字：________', '日期：____年__月__日', '138****5678 或 139****1234'].map(
    (text): [string, InlineRun[]] => [text, [{ text }]],
  ),
])('parses the inline formatting of %j', (text, runs) => {
  // An empty text is expected to give one empty run rather than none.
  expect(parseInlineRuns(text)).toEqual(runs)
})

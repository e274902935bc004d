import { expect, it } from 'vitest'
import { generateHtml } from './generateHtml'
import { prepareWordDocument } from './prepareWordDocument'
import type { DocxSection } from './section'

const heading = (text: string, level = 1): DocxSection => ({ type: 'heading', level, text })
/**
 * `repeat` drops the fraction, so the text can be a little shorter than asked: 2000 with three
 * characters gives 666 repeats, or 1998 characters.
 */
const text = (length: number, words = '正文，'): DocxSection => ({
  type: 'paragraph',
  text: words.repeat(length / words.length),
})
/**
 * The same long content serves a report, a résumé and a notice, which shows that length alone
 * doesn't decide about the contents.
 */
const long = [heading('背景'), text(2000), heading('分析'), text(3000)]

it.each([
  ['a thesis of any length', { docSubType: 'thesis', sections: [heading('绪论'), text(9)] }, true],
  ['a long report', { docSubType: 'report', sections: long }, true],
  ['a report of one page', { docSubType: 'report', sections: [heading('背景'), text(300)] }, false],
  ['a proposal of one page', { docSubType: 'proposal', sections: [heading('背景'), text(300)] }, false],
  ['a résumé', { docSubType: 'resume', sections: long }, false],
  ['a notice by its title', { title: '放假通知', sections: long }, false],
])('decides whether %s gets a table of contents and numbered chapters', async (_, content, hasContents) => {
  // The content is spread last, so that a case can bring its own title.
  const { document } = await prepareWordDocument({ title: '文件', ...content })
  expect(document.hasContents).toBe(hasContents)
  const [first] = document.blocks
  // Chapter numbers have to come and go together with the table of contents.
  expect(first).toMatchObject({
    type: 'heading',
    title: expect.stringMatching(hasContents ? /^第1章/ : /^[^第]/),
  })
})

it('shows the title only once, and uses English labels in an English text', async () => {
  const { document } = await prepareWordDocument({
    title: 'Annual report 2024',
    author: 'Maya Thompson',
    sections: [heading('Annual Report 2024'), heading('Scope', 2), text(200, 'All sites are covered. ')],
  })
  // The heading differs from the given title only in its capitals. Its wording wins, it leaves the
  // blocks, and the heading below it moves up to level 1.
  expect(document.title).toBe('Annual Report 2024')
  expect(document.blocks.map((block) => block.type)).toEqual(['heading', 'paragraph'])
  expect(document.blocks[0]).toMatchObject({ level: 1, title: 'Scope' })
  const html = generateHtml(document)
  expect(html.match(/Annual Report 2024<\/h1>/g)).toHaveLength(1)
  expect(html).toContain('Author: Maya Thompson')
})

it('puts only the names and the date of a letter on the right', async () => {
  const lines = ['请准时参加。', '附件：1. 议程\n2. 回执', '云桥公司', '2026年1月5日']
  const { document } = await prepareWordDocument({
    title: '通知',
    sections: lines.map((line) => ({ type: 'paragraph', text: line })),
  })
  // Yields false for a block that isn't a paragraph, so the expected undefined also proves that
  // the lines of the attachment weren't made into a list.
  const roles = document.blocks.map((block) => block.type === 'paragraph' && block.role)
  expect(roles).toEqual([undefined, undefined, undefined, 'signature', 'signature'])
})

it('converts Markdown within sections', async () => {
  const { document } = await prepareWordDocument({
    title: '周报',
    sections: [
      { type: 'heading', level: 2, text: '## 进展' },
      {
        type: 'paragraph',
        text: '本周：\n- 甲\n- 乙\n\n| 项 | 值 |\n|---|---|\n| a | 1 |\n### 计划\n正文',
      },
      { type: 'list-item', items: ['• 丙\n- 丁'] },
    ],
  })
  // The second section alone yields five blocks, from the first paragraph to the last one. The
  // list at the end is the third section.
  const types = ['heading', 'paragraph', 'list', 'table', 'heading', 'paragraph', 'list']
  expect(document.blocks.map((block) => block.type)).toEqual(types)
  expect(document.blocks[0]).toMatchObject({ title: '进展' })
  // The bullet typed into the item is removed, and the dash on its second line makes a nested
  // item.
  expect(document.blocks.at(-1)).toMatchObject({
    items: [
      { depth: 0, runs: [{ text: '丙' }] },
      { depth: 1, runs: [{ text: '丁' }] },
    ],
  })
})

it('embeds pictures of the workspace and reports those that fail', async () => {
  const sections: DocxSection[] = [
    { type: 'image', text: '图一', url: 'a.png' },
    { type: 'image', text: '图二', url: 'b.png' },
    { type: 'image', text: '图三', url: 'https://example.com/c.png' },
    { type: 'code-block', language: 'mermaid', text: '%% 登录流程\ngraph TD\n A --> B' },
    { type: 'paragraph', text: '如下：\n```mermaid\ngraph\n```' },
    { type: 'paragraph', text: '设 $\\nonsense{x}$ 与 $\\frac{a}{|b|}$' },
  ]
  const { document, notes } = await prepareWordDocument(
    { title: '图', sections },
    {
      readPicture: async (path) => {
        // Data URIs must succeed, too, because a drawn diagram is turned into one before the
        // pictures are read.
        if (path === 'a.png' || path.startsWith('data:')) return 'data:image/png;base64,AA=='
        throw new Error('文件不存在')
      },
      drawDiagram: async (source) => {
        // Only the first diagram contains this arrow, so the second one fails and has to remain as
        // code.
        if (source.includes('A -->')) return { png: Buffer.from([0]), width: 80 }
        throw new Error('第 1 行读不懂')
      },
    },
  )
  // The fifth section splits into a paragraph and a code block, so its code is block 5 and the
  // formulas follow in block 6. The caption of the diagram comes from its `%%` comment.
  expect(document.blocks[0]).toMatchObject({ source: 'data:image/png;base64,AA==' })
  expect(document.blocks[2]).toMatchObject({ runs: [{ text: '［缺少图片：图三］' }] })
  expect(document.blocks[3]).toMatchObject({ type: 'image', caption: '登录流程', width: 80 })
  expect(document.blocks[5]).toMatchObject({ type: 'code', code: 'graph', language: 'mermaid' })
  expect(generateHtml(document)).toContain('<math><mfrac><mrow><mi>a</mi></mrow>')
  // Missing pictures are put before the other notes, although the diagrams are drawn earlier.
  // Formulas come last.
  expect(notes).toEqual([
    '缺少图片 b.png：文件不存在',
    '缺少图片 https://example.com/c.png：文件不存在',
    'Mermaid 图表未能绘制，已保留源码：第 1 行读不懂',
    expect.stringContaining('公式「\\nonsense{x}」无法识别，已按原文写入'),
  ])
})

it('converts links and pictures in texts, lists and table cells', async () => {
  const png = 'data:image/png;base64,AA=='
  // The same kind of picture syntax is tried in three places: on a line of its own, before other
  // words in a list item, and in a table cell.
  const { document, notes } = await prepareWordDocument(
    {
      title: '图',
      sections: [
        { type: 'paragraph', text: '见[官网](https://a.cn)。\n![整行](a.png)' },
        { type: 'list-item', items: ['![标志](a.png) 说明'] },
        { type: 'table', headers: ['图'], rows: [['![缺](b.png)']] },
      ],
    },
    { readPicture: async (path) => (path === 'a.png' ? png : Promise.reject(new Error('文件不存在'))) },
  )
  const [paragraph, picture, list, table] = document.blocks
  // The empty objects stand for the runs around the link, whose content doesn't matter here. The
  // address comes back with a slash at its end.
  expect(paragraph).toMatchObject({ runs: [{}, { text: '官网', link: 'https://a.cn/' }, {}] })
  expect(picture).toEqual({ type: 'image', caption: '整行', source: png })
  // A picture that shares its item with words stays a run, with its label as text, while the one
  // on its own line became a block.
  expect(list).toMatchObject({ items: [{ runs: [{ text: '标志', image: png }, { text: ' 说明' }] }] })
  // The nesting is rows, cells, runs. The replacement text stays inside the cell, so the table
  // keeps its shape.
  expect(table).toMatchObject({ rows: [[[{ text: '［缺少图片：缺］' }]]] })
  expect(notes).toEqual(['缺少图片 b.png：文件不存在'])
})

/*
 * Tests the way from slide specs through `prepareDeck` and `packSlides` to the XML inside the
 * .pptx file, and the Markdown version beside it. `write` goes the whole way and returns the deck,
 * the package parts, and the XML and visible text of each page. Tests that need a picture or
 * expect a refusal call `prepareDeck` themselves.
 */
import { expect, it } from 'vitest'
import { openPackage, textOf } from '../testPackage'
import { prepareDeck, type DeckContent, type SlideSpec } from './prepareDeck'
import { deckMarkdown } from './deckMarkdown'
import { packSlides } from './packSlides'

/**
 * `content` is spread last, so a test can replace the default title. `xml` and `texts` have one
 * entry per page, not per spec, so a continued slide shifts the indexes after it.
 */
async function write(slides: SlideSpec[], content: Partial<DeckContent> = {}) {
  const { deck, unusedFields } = prepareDeck({ title: '汇报', slides, ...content })
  const parts = await openPackage(await packSlides(deck))
  const xml = deck.pages.map((_, index) => parts[`ppt/slides/slide${index + 1}.xml`]!)
  return { deck, unusedFields, parts, xml, texts: xml.map((slide) => textOf(slide, 'a:t')) }
}

it("chooses layouts and reports content that a layout can't show", async () => {
  const { deck, unusedFields, texts } = await write([
    { content: ['要点'], title: '一' },
    { title: '二', subtitle: '副' },
    { title: '三', subtitle: '副', content: ['点'] },
    { title: '四', table: { rows: [['1']] }, content: ['点'] },
    { type: 'table', title: '五' },
    { type: 'blank', title: '六' },
  ])
  // The first slide has content, so it doesn't become a title slide. A `table` slide without a
  // table and a `blank` slide both fall back to `content`.
  const layouts = ['content', 'section', 'content', 'table', 'content', 'content']
  expect(deck.pages.map((page) => page.layout)).toEqual(layouts)
  expect(texts[0]).toBe('一要点')
  expect(unusedFields).toEqual([
    '第 3 张（content 布局）未显示 subtitle',
    '第 4 张（table 布局）未显示 content',
  ])
  // A first slide with only a subtitle gets the title layout and borrows the deck's title.
  expect((await write([{ subtitle: '副' }])).texts).toEqual(['汇报副'])
})

it('continues on another slide when one is full', async () => {
  const { texts } = await write([
    { title: '清单', content: Array.from({ length: 16 }, (_, index) => `第${index + 1}点`), notes: '备注' },
    { title: '表', table: { headers: ['列'], rows: Array.from({ length: 20 }, (_, index) => [`${index}`]) } },
  ])
  // Both slides need a second page, so index 1 ends the list and index 3 ends the table, whose
  // header is repeated there.
  expect(texts).toHaveLength(4)
  expect(texts[1]).toMatch(/^清单（续）.*第16点$/)
  expect(texts[3]).toMatch(/^表（续）列.*19$/)
  // A single point that is too long is refused, not split over pages.
  await expect(write([{ title: '长', content: ['字'.repeat(2000)] }])).rejects.toThrow('文字过长（2000 字）')
})

it('keeps a point with bold words on one line, and indents nested points', async () => {
  const others = Array.from({ length: 6 }, (_, index) => `这是足够长的第 ${index} 点，`.repeat(4))
  const { xml } = await write([
    { title: '一', content: ['- 收入 **1.28 亿元**，增长', '  - 其中华东', ...others] },
  ])
  // The first paragraph is the slide's title. The nested point keeps the slide from using cards,
  // so its points follow as paragraphs of one text box.
  const paragraphs = xml[0]!.match(/<a:p>.*?<\/a:p>/gs)!.slice(1, 3)
  expect(paragraphs.map((paragraph) => textOf(paragraph, 'a:t'))).toEqual([
    '收入 1.28 亿元，增长',
    '其中华东',
  ])
  // Levels count from 0, so this is the second level.
  expect(paragraphs[1]).toContain('lvl="1"')
})

it('enlarges a few points to fill a slide, and puts a picture beside them', async () => {
  const content = ['甲', '乙']
  const image = { data: `data:image/png;base64,${'A'.repeat(40)}`, width: 100, height: 50 }
  const slides: SlideSpec[] = [
    { title: '一', content },
    { title: '二', content, image: 'a.png' },
  ]
  // The map's key must equal the slide's `image`, or the picture is taken as missing.
  const { deck } = prepareDeck({ title: '汇报', slides }, new Map([['a.png', image]]))
  const parts = await openPackage(await packSlides(deck))
  // Takes the largest width and height of any shape on the slide, whichever shape they belong to.
  // The file stores them in EMU, 914,400 to the inch.
  const [plain, pictured] = [1, 2].map((number) => {
    const xml = parts[`ppt/slides/slide${number}.xml`]!
    const boxes = Array.from(xml.matchAll(/<a:ext cx="(\d+)" cy="(\d+)"/g), ([, w, h]) => [
      Number(w),
      Number(h),
    ])
    return { xml, width: Math.max(...boxes.map(([w]) => w!)), height: Math.max(...boxes.map(([, h]) => h!)) }
  })
  const inch = 914_400
  // Font sizes are in hundredths of a point: 3200 is 32 pt, the size from which `addCards` starts.
  expect(plain!.xml).toContain('sz="3200"')
  expect(plain!.height).toBeGreaterThan(2 * inch)
  expect(pictured!.xml).toContain('<p:pic>')
  expect(plain!.width).toBeGreaterThan(11 * inch)
})

it('creates a valid file from unusual and malicious content', async () => {
  // XML can't hold the null character or half of a surrogate pair, and the markup characters must
  // be escaped.
  const evil = 'a\u0000<b>&"\' \uDC00 😀'
  const { parts, xml, texts } = await write(
    [
      {
        type: 'table',
        title: evil,
        notes: evil,
        table: { headers: ['x', evil], rows: [['1', '2', '3'], []] },
      },
      { title: '**重点** max_retry_count', content: ['1. 一', evil] },
    ],
    { author: evil, title: evil, theme: 'dark' },
  )
  // Links take the accent colour of the chosen theme.
  expect(parts['ppt/theme/theme1.xml']).toContain('<a:hlink><a:srgbClr val="4361EE"/>')
  // The header has two cells and the rows have three and none. All are filled up to three columns,
  // which gives 3 × 3 cells.
  expect(xml[0]!.match(/<a:tc>/g)).toHaveLength(9)
  expect(xml[0]!.match(/<a:gridCol /g)).toHaveLength(3)
  for (const slide of xml) {
    // Shape ids must be unique within a slide, and a paragraph's properties may only stand before
    // its first run.
    const ids = Array.from(slide.matchAll(/<p:cNvPr id="(\d+)"/g), (match) => match[1])
    expect(new Set(ids).size).toBe(ids.length)
    expect(slide).not.toContain('</a:r><a:pPr')
  }
  // The bold marks disappear, but the underscores inside a word and the written number stay. Two
  // spaces remain where the broken character stood between them.
  expect(texts[1]).toBe('重点 max_retry_count1. 一a<b>&"\'  😀')
})

it.each([
  ['no slides', [], '至少需要一张幻灯片'],
  ['an empty slide', [{ title: '一' }, {}], '第 2 张幻灯片没有内容'],
])('refuses %s', (_, slides, message) => {
  // `prepareDeck` throws before any file is built. The message counts slides from 1.
  expect(() => prepareDeck({ title: '汇报', slides })).toThrow(message)
})

it('writes the slides as Markdown', () => {
  const slides: SlideSpec[] = [
    { title: '封面', type: 'title', subtitle: '副' },
    {
      content: ['甲'],
      paragraphs: ['乙'],
      table: { headers: ['a', 'b'], rows: [['1', '2', '3']] },
      notes: '丙',
    },
  ]
  // Two blank lines follow the author, because the author block ends with one and the next block
  // begins with another.
  expect(deckMarkdown({ title: '汇报', author: '李明', slides })).toBe(
    `# 汇报

**作者**: 李明


共 2 张幻灯片

---

## 幻灯片 1: 封面
*布局: title*
*副*

---

## 幻灯片 2: (无标题)

- 甲

乙

| a | b |  |
| 1 | 2 | 3 |

> 演讲备注: 丙

---
`,
  )
})

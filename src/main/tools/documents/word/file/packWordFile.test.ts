/*
 * Tests the whole way from section input to the finished .docx file. Each test writes a document
 * through the same helper, which prepares the content, packs it and opens the package again, and
 * then checks the XML of its parts. The helper also renders the same prepared document as HTML, so
 * that some tests can compare both outputs.
 */
import { expect, it } from 'vitest'
import { openPackage, textOf } from '../../testPackage'
import { generateHtml } from '../generateHtml'
import { prepareWordDocument, type WordContent } from '../prepareWordDocument'
import { packWordFile } from './packWordFile'

const png =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg=='

/**
 * The given content is spread last, so it replaces the default title and sections as a whole.
 * Errors from preparing or packing reject the returned promise, which the last test relies on.
 */
async function write(content: Partial<WordContent>) {
  const { document } = await prepareWordDocument({
    title: '标题',
    sections: [{ type: 'paragraph', text: '正文' }],
    ...content,
  })
  const parts = await openPackage(await packWordFile(document))
  const body = parts['word/document.xml']!
  // The match is lazy and crosses line breaks, so each result ends at the first closing tag.
  const paragraphs = body.match(/<w:p>.*?<\/w:p>/gs) ?? []
  return {
    parts,
    body,
    html: generateHtml(document),
    // A heading's text also occurs in the table of contents, which comes earlier, so the last
    // match is the one in the text itself. The result is undefined if no paragraph contains the
    // text.
    paragraph: (text: string) => paragraphs.findLast((xml) => textOf(xml, 'w:t').includes(text)),
  }
}

it('writes a thesis with a table of contents, fonts and page breaks', async () => {
  const { parts, body, paragraph } = await write({
    author: '李明',
    docSubType: 'thesis',
    sections: [
      { type: 'heading', level: 1, text: '摘要' },
      { type: 'paragraph', text: '提要' },
      { type: 'heading', level: 1, text: '第一章 绪论' },
      { type: 'paragraph', text: '正文' },
      { type: 'heading', level: 2, text: '背景' },
      { type: 'heading', level: 1, text: '参考文献' },
      { type: 'paragraph', text: '[1] 王磊' },
    ],
  })
  // The quotation marks of the field instruction are escaped in XML. The range 1-4 comes from the
  // format's contentsDepth.
  expect(body).toContain('TOC \\h \\o &quot;1-4&quot;')
  const contents = /<w:sdt>.*<\/w:sdt>/s.exec(body)![0]
  // The title page and the contents take pages 1 and 2, so the first chapter is on page 3. The
  // second-level heading has gained the number 1.1, which its input lacks.
  expect(textOf(contents, 'w:t')).toBe('摘要3第一章 绪论41.1 背景4参考文献4')
  expect(body).not.toContain('w:dirty="true"') // otherwise Word asks for confirmation when it opens the file
  expect(body).toContain('<w:pgMar w:top="1417" w:right="1417" w:bottom="1417" w:left="1701"')
  // 480 twentieths of a point are an exact line height of 24 points, and 32 half-points are a text
  // size of 16 points.
  expect(paragraph('第一章 绪论')).toMatch(
    /"Heading1".*w:line="480" w:lineRule="exact".*w:eastAsia="SimHei".*w:val="32"/s,
  )
  // With the rule "auto", the line height counts in 240ths of a line, so 360 is one and a half
  // lines.
  expect(paragraph('正文')).toMatch(
    /w:line="360" w:lineRule="auto".*w:ascii="Times New Roman".*w:eastAsia="SimSun"/s,
  )
  // The paragraph after the abstract's heading has a font of its own, unlike the body text above.
  expect(paragraph('提要')).toContain('w:eastAsia="KaiTi"')
  expect(paragraph('[1] 王磊')).toMatch(/w:line="400" w:lineRule="exact".*<w:sz w:val="21"\/>/s)
  expect(parts['word/footer1.xml']).toContain('PAGE')
})

it('writes formulas, footnotes, citations and captions as Word elements', async () => {
  const { parts, body, paragraph } = await write({
    sections: [
      { type: 'paragraph', text: '成本为 $5-$10，见[1]、`a[2]`与附注[^a]，其中 $x_i$ 为：' },
      { type: 'paragraph', text: '$$\\frac{a}{b}$$' },
      { type: 'paragraph', text: '表 1 数据' },
      { type: 'table', headers: ['名'], rows: [['甲']] },
      { type: 'heading', level: 1, text: '参考文献' },
      { type: 'paragraph', text: '[1] 王磊' },
      { type: 'paragraph', text: '[^a]: 附注的内容' },
    ],
  })
  // Finding the paragraph by this text already shows that the two prices were not read as a
  // formula. The pattern then demands the order of the input: raised citation, footnote mark,
  // formula.
  expect(paragraph('$5-$10')).toMatch(
    /<w:vertAlign w:val="superscript"\/>.*\[1\].*<w:footnoteReference .*<m:sSub>/s,
  )
  expect(body).toMatch(/<m:oMathPara><m:oMath><m:f>/)
  // The note's definition must leave the text and appear only in the part for footnotes.
  expect(body).not.toContain('附注的内容')
  expect(parts['word/footnotes.xml']).toContain('附注的内容')
  // keepNext holds the caption on the page of the table below it.
  expect(paragraph('表 1')).toMatch(/<w:keepNext\/>.*<w:jc w:val="center"\/>/s)
  expect(paragraph('[1] 王磊')).toContain('w:hanging=')
})

it('puts a wide table and its caption on a landscape page', async () => {
  const months = Array.from({ length: 12 }, (_, month) => `${month + 1} 月`)
  const { body, paragraph } = await write({
    sections: [
      { type: 'paragraph', text: '正文' },
      { type: 'paragraph', text: '表 1 收入' },
      { type: 'table', headers: months, rows: [months.map(() => '12,345.67')] },
      { type: 'paragraph', text: '后文' },
    ],
  })
  expect(paragraph('正文')).toMatch(/<w:sectPr.*"portrait"/s) // ends the section of portrait pages
  // Word stores a section's properties in its last paragraph. If the caption held them, it would
  // end the portrait section and be separated from its table.
  expect(paragraph('表 1')).not.toContain('w:sectPr')
  // The text after the table needs a third section to return to portrait pages.
  expect(body.match(/w:orient="\w+"/g)).toEqual(
    ['portrait', 'landscape', 'portrait'].map((way) => `w:orient="${way}"`),
  )
})

it("gives long texts the width that short columns don't need, and counts the pages of a long table", async () => {
  const { body } = await write({
    sections: [
      { type: 'heading', level: 1, text: '清单' },
      {
        type: 'table',
        headers: ['序号', '说明'],
        rows: Array.from({ length: 400 }, (_, row) => [String(row), '一段很长的说明。'.repeat(20)]),
      },
      { type: 'heading', level: 1, text: '结论' },
    ],
  })
  // The grid columns are matched in document order, so the first two are those of the only table.
  const [number, text] = Array.from(body.matchAll(/<w:gridCol w:w="(\d+)"/g), ([, width]) => Number(width))
  expect(text).toBeGreaterThan(5 * number!)
  // Each row takes four to six lines, and a page has about forty lines.
  const page = Number(/结论(\d+)$/.exec(textOf(/<w:sdt>.*<\/w:sdt>/s.exec(body)![0], 'w:t'))?.[1])
  // At forty lines a page, 400 rows of four lines fill 40 pages and rows of six lines fill 60. The
  // limits leave some room around that.
  expect(page).toBeGreaterThan(36)
  expect(page).toBeLessThan(80)
})

it('writes every kind of section', async () => {
  const { parts, body, paragraph, html } = await write({
    sections: [
      { type: 'paragraph', text: '甲方：\n乙方：', bold: true },
      { type: 'paragraph', text: '官网', url: 'https://example.com/?a=1&b="2"' },
      { type: 'list-item', text: '只有文字' },
      { type: 'list-item', items: ['项', '  子项', '（一）条'] },
      { type: 'table', headers: ['名', '数'], rows: [['a', '1', '多'], ['b']] },
      { type: 'code-block', language: 'sql', text: 'SELECT 1' },
      { type: 'image', text: '图', imageData: png },
      { type: 'quote', text: '引' },
      { type: 'divider' },
    ],
  })
  expect(body).not.toContain('TOC') // without headings there is no table of contents
  expect(paragraph('甲方：')).not.toContain('乙方') // a line break would stretch the justified line
  expect(paragraph('甲方：')).toContain('<w:b/>')
  // Quotation marks in the address are percent-encoded, and the ampersand is escaped for XML.
  expect(parts['word/_rels/document.xml.rels']).toContain('https://example.com/?a=1&amp;b=%222%22')
  expect(paragraph('只有文字')).toContain('<w:ilvl w:val="0"/>')
  expect(paragraph('子项')).toContain('<w:ilvl w:val="1"/>')
  // This item brings its own number, so it must not get a bullet as well.
  expect(paragraph('（一）')).not.toContain('w:numPr')
  // The longest row has three cells, so the header and both rows are filled up to three: 3 * 3 =
  // 9.
  expect(body.match(/<w:tc>/g)).toHaveLength(9)
  expect(body.match(/<w:gridCol /g)).toHaveLength(3)
  expect(paragraph('SELECT')).toMatch(/w:val="D73A49".*SELECT/s)
  expect(Object.keys(parts)).toContainEqual(expect.stringMatching(/^word\/media\/.*\.png$/))
  expect(html).toContain('<p><strong>甲方：</strong></p>\n<p><strong>乙方：</strong></p>')
  expect(html).toContain('<a href="https://example.com/?a=1&amp;b=%222%22">官网</a>')
  // The character after the tag name keeps thead from being counted as a cell.
  expect(html.match(/<t[hd][ >]/g)).toHaveLength(9)
})

it('creates a valid file from unusual and malicious content', async () => {
  // Holds two control characters and half of a surrogate pair, none of which XML allows, besides
  // characters that need escaping.
  const evil = 'a\u0000\u0008<b>&"\' ]]> \uD800 😀'
  const { body, parts, html } = await write({
    title: evil,
    author: evil,
    formatOverrides: { bodyFont: evil, lineSpacing: 1.5, bodySize: 10.5 },
    sections: [
      { type: 'heading', level: -3, text: evil },
      { type: 'heading', text: ' ' },
      { type: 'paragraph', text: evil, url: 'javascript:alert(1)' },
      { type: 'paragraph', text: 'x', url: 'http://[' },
      { type: 'paragraph', text: 'x', url: `https://example.com/${'a'.repeat(3000)}` },
      { type: 'table', headers: [] },
      { type: 'table', rows: [[]] },
      { type: 'image', text: evil, imageData: 'data:image/webp;base64,UklGRg==' },
      { type: 'image', imageData: 'data:image/png;base64,AAAA' },
      { type: 'image', url: 'file:///etc/passwd' },
      { type: 'code-block', language: 'constructor', text: evil },
    ],
  })
  // The forbidden characters are gone while the spaces around the lone surrogate remain, hence two
  // spaces before the emoji.
  expect(textOf(body, 'w:t')).toContain('a<b>&"\' ]]>  😀')
  expect(body).not.toContain('<w:tbl>')
  // None of the three addresses becomes a link: one has a script scheme, one can't be parsed and
  // one is over 3000 characters long.
  expect(body).not.toContain('w:hyperlink r:id')
  // 1.5 lines of 240 units each are 360.
  expect(body).toContain('w:line="360"')
  // 10.5 points are 21 half-points.
  expect(parts['word/styles.xml']).toContain('<w:sz w:val="21"/>')
  expect(Object.keys(parts).filter((name) => name.startsWith('word/media/'))).toEqual([])
  expect(html).not.toMatch(/<b>|javascript:|file:|http:\/\/\[/)
})

// Each message is matched as a part of the error's text, so the last one needs only its beginning.
// The table has 64 columns, just one more than allowed.
it.each([
  ['no text at all', { sections: [{ type: 'paragraph' as const }] }, 'sections 中没有任何内容'],
  [
    'a table that Word would not open',
    { sections: [{ type: 'table' as const, headers: Array.from({ length: 64 }, String) }] },
    'sections[0] 的表格有 64 列，Word 表格最多 63 列',
  ],
  ['a measure that is none', { formatOverrides: { bodySize: -1 } }, 'formatOverrides.bodySize 应为'],
])('refuses %s', async (_, content, message) => {
  await expect(write(content)).rejects.toThrow(message)
})

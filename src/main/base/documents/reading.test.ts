import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { inflateSync } from 'node:zlib'
import { utils, write } from '@e965/xlsx'
import { Workbook } from 'exceljs'
import JSZip from 'jszip'
import { expect, test } from 'vitest'
import { packWorkbook } from '../../tools/documents/sheets/packWorkbook'
import { prepareWorkbook } from '../../tools/documents/sheets/prepareWorkbook'
import { packSlides } from '../../tools/documents/slides/packSlides'
import { prepareDeck } from '../../tools/documents/slides/prepareDeck'
import { readDocument, readDocumentBytes } from './readDocument'
import { picturePagesIn, readPages } from './readPages'
import { withOrdinaryCharacters } from './ordinaryCharacters'
import { readPdf } from './readPdf'
import { readSlides } from './readSlides'
import { readWord } from './readWord'
import { readWorkbook } from './readWorkbook'
import { scannedPdf } from './testScan'

async function wordFile(parts: Record<string, string>): Promise<Uint8Array> {
  const file = new JSZip()
  for (const [name, xml] of Object.entries(parts)) file.file(`word/${name}.xml`, xml)
  return file.generateAsync({ type: 'uint8array', compression: 'DEFLATE' })
}

const paragraph = (text: string, looks = '') =>
  `<w:p><w:pPr>${looks}</w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
const level = (depth: number, format: string, text: string) =>
  `<w:lvl w:ilvl="${depth}"><w:start w:val="1"/><w:numFmt w:val="${format}"/><w:isLgl w:val="${depth}"/><w:lvlText w:val="${text}"/></w:lvl>`

test('reads a Word contract with its paragraph numbers, without deleted text', async () => {
  const styles = `<w:styles>
    <w:style w:styleId="1"><w:name w:val="heading 1"/><w:pPr><w:numPr><w:numId w:val="7"/></w:numPr><w:outlineLvl w:val="0"/></w:pPr></w:style>
    <w:style w:styleId="own"><w:basedOn w:val="1"/></w:style></w:styles>`
  const numbering = `<w:numbering><w:abstractNum w:abstractNumId="3">
    ${level(0, 'chineseCountingThousand', '第%1条')}${level(1, 'decimal', '%1.%2')}</w:abstractNum>
    <w:num w:numId="7"><w:abstractNumId w:val="3"/></w:num></w:numbering>`
  const item = '<w:numPr><w:ilvl w:val="1"/><w:numId w:val="7"/></w:numPr>'
  const changed =
    '<w:p><w:r><w:t>价款</w:t></w:r><w:del><w:r><w:delText>一万</w:delText></w:r></w:del><w:ins><w:r><w:t>两万&lt;元&gt;</w:t><w:tab/><w:t>整</w:t></w:r></w:ins></w:p>'
  const cell = (text: string, looks = '') => `<w:tc><w:tcPr>${looks}</w:tcPr>${paragraph(text)}</w:tc>`
  const table = `<w:tbl><w:tr>${cell('合计', '<w:gridSpan w:val="2"/>')}${cell('备注')}</w:tr><w:tr>${cell('a|b')}${cell('2')}${cell('')}</w:tr></w:tbl>`
  const document = [
    paragraph('标的', '<w:pStyle w:val="1"/>'),
    paragraph('主机', item),
    paragraph('显示器', item),
    paragraph('价款', '<w:pStyle w:val="own"/>'),
    changed,
    table,
  ]
  const text = await readWord(await wordFile({ styles, numbering, document: document.join('') }))
  expect(text.split('\n\n')).toEqual([
    '# 第一条 标的',
    '  1.1 主机',
    '  1.2 显示器',
    '# 第二条 价款',
    '价款两万<元>\t整',
    '| 合计 |  | 备注 |\n| --- | --- | --- |\n| a\\|b | 2 |  |',
  ])
})

test('lists comments and tracked changes after the text of a Word file', async () => {
  const by = (kind: string, author: string, content: string) =>
    `<w:${kind} w:id="1" w:author="${author}">${content}</w:${kind}>`
  const run = (text: string, name = 't') => `<w:r><w:${name}>${text}</w:${name}></w:r>`
  const deleted = (author: string, text: string) => by('del', author, run(text, 'delText'))
  const end = by('del', '李敏', '')
  const document = [
    `<w:p><w:commentRangeStart w:id="7"/>${run('租金')}<w:commentRangeEnd w:id="7"/><w:r><w:commentReference w:id="7"/></w:r>`,
    `${deleted('周志强', '25,')}${deleted('周志强', '000')}${by('ins', '周志强', run('28,000') + deleted('李敏', '28,500'))}${by('ins', '李敏', run('起'))}${by('ins', '周志强', run('/月'))}</w:p>`,
    `<w:p><w:pPr><w:rPr>${end}</w:rPr></w:pPr>${deleted('李敏', '第一条')}</w:p><w:p>${deleted('李敏', '第二条')}</w:p>`,
    `<w:p>${run('完')}${by('ins', '李敏', deleted('李敏', '又删了'))}</w:p>`,
  ]
  const comments = `<w:comment w:id="7" w:author="周志强">${paragraph('第三年')}<w:p w14:paraId="A1">${run('另议')}</w:p></w:comment>`
  const commentsExtended = '<w15:commentEx w15:paraId="A1" w15:done="1"/>'
  const file = await wordFile({ document: document.join(''), comments, commentsExtended })
  const list = [
    '审阅记录（不是正文，修改时不能引用）',
    '周志强 批注「租金」（已解决）：第三年 另议',
    '周志强 把「25,000」改成「28,00028,500/月」',
    '李敏 把「28,500」改成「起」',
    '李敏 删去「第一条 第二条」',
  ]
  expect(await readWord(file)).toBe(`租金28,000起/月\n\n完\n\n${list.join('\n')}`)
  expect(await readWord(file, 'text')).toBe('租金28,000起/月\n\n完')
})

test('continues the numbers of a Word list in the next one, unless that one restarts', async () => {
  const list = (id: number, change = '') =>
    `<w:num w:numId="${id}"><w:abstractNumId w:val="3"/>${change}</w:num>`
  const startAt = (number: number) =>
    `<w:lvlOverride w:ilvl="0"><w:startOverride w:val="${number}"/></w:lvlOverride>`
  const item = (id: number) =>
    paragraph('x', `<w:numPr><w:ilvl w:val="0"/><w:numId w:val="${id}"/></w:numPr>`)
  const numbers = async (format: string, start: number) => {
    const numbering = `<w:numbering><w:abstractNum w:abstractNumId="3">${level(0, format, '%1.')}</w:abstractNum>
      ${list(1)}${list(2)}${list(3, startAt(start))}</w:numbering>`
    const document = [1, 1, 2, 3, 3].map(item).join('')
    return (await readWord(await wordFile({ numbering, document }))).match(/\S+(?=\.)/g)
  }
  expect(await numbers('decimal', 1)).toEqual(['1', '2', '3', '1', '2'])
  expect(await numbers('chineseCountingThousand', 110)).toEqual(['一', '二', '三', '一百一十', '一百一十一'])
  expect(await numbers('chineseCounting', 1009)).toEqual(['一', '二', '三', '一千零九', '一千零一十'])
  expect(await numbers('lowerLetter', 26)).toEqual(['a', 'b', 'c', 'z', 'aa'])
  expect(await numbers('upperRoman', 48)).toEqual(['I', 'II', 'III', 'XLVIII', 'XLIX'])
})

test('keeps pictures, charts, notes and headings in place, and shows the table of contents as one line', async () => {
  const drawing = (kind: string, title: string) =>
    `<w:p><w:r><w:t>见下</w:t></w:r><w:r><w:drawing><wp:docPr id="1" name="x" descr="${title}"/><${kind}/></w:drawing></w:r></w:p>`
  const field = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
  const entry = (runs: string) => `<w:p>${runs}<w:r><w:t>销量\t1</w:t></w:r></w:p>`
  const note = (id: number, text: string) => `<w:footnote w:id="${id}">${paragraph(text)}</w:footnote>`
  const text = await readWord(
    await wordFile({
      styles: '<w:styles><w:style w:styleId="H"><w:name w:val="heading 2"/></w:style></w:styles>',
      footnotes: note(0, '') + note(5, '来自年鉴'),
      document: [
        entry(`${field('begin')}<w:r><w:instrText>TOC \\o</w:instrText></w:r>${field('separate')}`),
        entry(''),
        `<w:p>${field('end')}</w:p>`,
        paragraph('销量', '<w:pStyle w:val="H"/>'),
        '<w:p><w:r><w:t>增长</w:t></w:r><w:r><w:footnoteReference w:id="5"/></w:r></w:p>',
        drawing('c:chart', '按月'),
        drawing('pic:pic', ''),
      ].join(''),
    }),
  )
  expect(text.split('\n\n')).toEqual([
    '[目录]',
    '## 销量',
    '增长[^1]',
    '见下[图表：按月]',
    '见下[图片]',
    '[^1]: 来自年鉴',
  ])
})

test('reads workbooks of the older format, and those with a chart of another program', async () => {
  const workbook = utils.book_new(
    utils.aoa_to_sheet([
      ['品名', '单价'],
      ['纸', 12.5],
    ]),
    '库存',
  )
  const rows = '| 1 | 品名 | 单价 |\n| 2 | 纸 | 12.5 |'
  const former = write(workbook, { type: 'buffer', bookType: 'biff8' }) as Buffer
  expect(
    (await readDocumentBytes('a.xls', new Uint8Array(former))).replace('| --- | --- | --- |\n', ''),
  ).toContain(rows)

  const file = await JSZip.loadAsync(write(workbook, { type: 'buffer', bookType: 'xlsx' }) as Buffer)
  const sheet = await file.file('xl/worksheets/sheet1.xml')!.async('string')
  file.file('xl/worksheets/sheet1.xml', sheet.replace('</worksheet>', '<drawing r:id="rId1"/></worksheet>'))
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/drawing'
  file.file(
    'xl/worksheets/_rels/sheet1.xml.rels',
    `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId1" Type="${type}" Target="../drawings/drawing1.xml"/></Relationships>`,
  )
  const namespace = 'http://schemas.openxmlformats.org/drawingml/2006/spreadsheetDrawing'
  file.file('xl/drawings/drawing1.xml', `<wsDr xmlns="${namespace}"><oneCellAnchor/></wsDr>`)
  const bytes = await file.generateAsync({ type: 'uint8array' })
  expect((await readDocumentBytes('a.xlsx', bytes)).replace('| --- | --- | --- |\n', '')).toContain(rows)
})

test('reads slides with their notes, and sheets with the names of their cells', async () => {
  const table = { headers: ['项目'], rows: [['收入']] }
  const slides = [
    { title: '总结' },
    { title: '要点', content: ['续约'], notes: '讲慢' },
    { title: '数据', table },
  ]
  const { deck } = prepareDeck({ title: '总结', slides })
  const pages = (await readSlides(await packSlides(deck))).split(/^## /m).slice(1)
  expect(pages).toHaveLength(3)
  expect(pages[1]).toMatch(/^第 2 页\n\n要点\n\n续约\n\n> 备注：讲慢/)
  expect(pages[2]).toContain('| 项目 |\n| --- |\n| 收入 |')

  const rows = [['纸', '2025-03-01'], [], ['合计', { formula: 'TODAY()' }]]
  const { workbook } = prepareWorkbook({
    title: '库存',
    sheets: [{ name: '库存', headers: ['品名', '日期'], rows }],
  })
  const sheet = await readWorkbook(await packWorkbook(workbook))
  expect(sheet).toContain('|  | A | B |\n| --- | --- | --- |\n| 1 | 品名 | 日期 |\n| 2 | 纸 | 2025-03-01 |')
  expect(sheet).toContain('| 4 | 合计 | =TODAY() |')
})

test('lists the formulas of a sheet, like ones as one range, and the comments of all sheets', async () => {
  const workbook = new Workbook()
  const ledger = workbook.addWorksheet('1月')
  ledger.addRow(['收', '支', '余', '比'])
  for (let row = 2; row < 9; row++)
    ledger.addRow([
      row,
      1,
      { formula: `A${row}-B${row}`, result: row - 1 },
      { formula: `C${row}/C$9`, result: 0 },
    ])
  ledger.addRow(['A1', { formula: 'SUM(B2:B8)', result: 7 }, { formula: 'SUM(C2:C8)&"A1"', result: '28A1' }])
  ledger.getCell('B9').note = '少了\n一笔'
  const file = await JSZip.loadAsync(await workbook.xlsx.writeBuffer())
  const comments = file.file('xl/comments1.xml')!
  file.file(comments.name, (await comments.async('string')).replace('<author>Author', '<author>林晓'))
  const bytes = await file.generateAsync({ type: 'uint8array' })
  expect((await readWorkbook(bytes)).split('\n\n').slice(2)).toEqual([
    '公式：C2:C8 =A2-B2；D2:D8 =C2/C$9；B9 =SUM(B2:B8)；C9 =SUM(C2:C8)&"A1"',
    '审阅记录（不是正文，修改时不能引用）\n林晓 批注 1月!B9：少了 一笔',
  ])
  expect(await readWorkbook(bytes, 'formulas')).toContain('| 3 | 3 | 1 | =A3-B3 | =C3/C$9 |')
})

test('reads rare characters that are written as numeric references', async () => {
  const workbook = utils.book_new(utils.aoa_to_sheet([['NAME']]), '客户')
  const file = await JSZip.loadAsync(write(workbook, { type: 'buffer', bookType: 'xlsx' }) as Buffer)
  for (const part of file.file(/sheet1\.xml|sharedStrings/))
    file.file(part.name, (await part.async('string')).replace('NAME', '&#29579;&#183382;&#x1F600;&#x738B;'))
  expect(await readWorkbook(await file.generateAsync({ type: 'uint8array' }))).toContain('| 1 | 王𬱖😀王 |')
})

test('calculates the formulas that a script has written without results', async () => {
  const workbook = new Workbook()
  workbook.addWorksheet('明细').addRows([
    [new Date('2026-01-05'), 0.1],
    [new Date('2026-02-03'), 40],
    [new Date('2026-01-09'), 0.2],
  ])
  const sums = workbook.addWorksheet('汇总')
  const total = 'SUMIFS(明细!$B$1:$B$3,明细!$A$1:$A$3,"<"&A1)'
  sums.addRow([{ formula: 'DATE(2026,2,1)' }, { formula: total }, { formula: 'B1/0' }, { formula: 'NOW()' }])
  sums.getCell('A1').numFmt = 'yyyy-mm-dd'
  const text = await readWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()))
  expect(text).toContain('| 1 | 2026-02-01 | 0.3 | #DIV/0! | =NOW() |')
})

test('adds no empty columns for a single cell far to the right', async () => {
  const workbook = new Workbook()
  const sheet = workbook.addWorksheet('库存')
  sheet.addRows([['品名'], ['纸'], ['笔']])
  sheet.getCell('XFD2').value = '?'
  const text = await readWorkbook(new Uint8Array(await workbook.xlsx.writeBuffer()))
  expect(text).toContain('|  | A | XFD |\n| --- | --- | --- |\n| 1 | 品名 |  |\n| 2 | 纸 | ? |')
})

/** Returns an invoice as Java programs write it: the font is only named, and uses a Chinese character encoding. */
function invoice(words = '价税合计：1280元'): Buffer {
  const bytes = Array.from(words, (sign) => sign.charCodeAt(0).toString(16).padStart(4, '0')).join('')
  const content = `BT /F 20 Tf 50 700 Td <${bytes}> Tj ET`
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Resources<</Font<</F 5 0 R>>>>/Contents 4 0 R>>',
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[6 0 R]>>',
    '<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>/DW 1000/FontDescriptor 7 0 R>>',
    '<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>',
  ]
  const body = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join('')
  return Buffer.from(`%PDF-1.4\n${body}trailer<</Size 8/Root 1 0 R>>\n%%EOF`)
}

test('reads a Chinese PDF that contains no font', async () => {
  expect(await readPdf(new Uint8Array(invoice()))).toBe('## 第 1 页\n\n价税合计：1280元')
})

test('turns the radicals in browsers’ PDF files into ordinary characters, and no others', async () => {
  const text = await readPdf(new Uint8Array(invoice('⾃来⽔⻘⻝⻆㎡①，')))
  expect(text).toContain('自来水青食角㎡①，')
  expect(withOrdinaryCharacters('客⼾，⾃来⽔，塑㬵，㎡①')).toBe('客户，自来水，塑胶，㎡①')
})

test('returns scanned pages of a PDF as pictures, but no empty pages', async () => {
  const text = await readPdf(new Uint8Array(scannedPdf()))
  const { pages } = picturePagesIn(text)
  expect(pages).toEqual([1, 2])
  const drawn = await readPages({ name: 'a.pdf', bytes: new Uint8Array(scannedPdf()), pages })
  expect(drawn.map(({ number }) => number)).toEqual([1])
  const png = Buffer.from(drawn[0]!.png)
  const [width, height] = [png.readUInt32BE(16), png.readUInt32BE(20)]
  expect([width, height]).toEqual([800, 1600])
  const start = png.indexOf('IDAT')
  const rows = inflateSync(png.subarray(start + 4, start + 4 + png.readUInt32BE(start - 4)))
  const colorAt = (x: number, y: number) =>
    rows.subarray(y * (width * 3 + 1) + 1 + x * 3).toString('hex', 0, 3)
  const corners = [colorAt(9, 9), colorAt(790, 9), colorAt(9, 1590), colorAt(790, 1590)]
  expect(corners).toEqual(['0000ff', '222222', 'ff0000', '00ff00'])
})

test('reports why a file can’t be read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'reading-'))
  const problemOf = (name: string, bytes: Buffer) => {
    writeFileSync(join(folder, name), bytes)
    return readDocument(join(folder, name)).catch(String)
  }
  expect(await problemOf('a.docx', Buffer.from('d0cf11e0a1b11ae1', 'hex'))).toContain('文件有密码')
  const packed = (document: string | Uint8Array) =>
    new JSZip()
      .file('word/document.xml', document)
      .generateAsync({ type: 'nodebuffer', compression: 'DEFLATE', compressionOptions: { level: 1 } })
  const endless = await packed(paragraph('a'.repeat(50_000_001)))
  expect(await problemOf('b.docx', endless)).toContain('文字太多')
  const large = await packed(new Uint8Array(251_000_000))
  for (const name of ['c.docx', 'c.xls']) expect(await problemOf(name, large)).toContain('解压后太大')
  expect(await problemOf('a.pdf', Buffer.from('nonsense'))).toContain('文件已损坏')
  expect(await problemOf('a.pdf', invoice())).toContain('1280')
  rmSync(folder, { recursive: true })
})

test('reads an attached document only once, even if several questions include it', async () => {
  const bring = () => readDocumentBytes('a.pdf', new Uint8Array(invoice()))
  const text = bring()
  expect(bring()).toBe(text)
  expect(await text).toContain('1280')
})

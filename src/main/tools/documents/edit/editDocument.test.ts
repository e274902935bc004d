/*
 * Runs the replace-in-file tool on small Word, PowerPoint and Excel files and checks what ends up
 * on disk. A test hands raw XML parts to `put`, which zips them into a shared temporary folder,
 * then calls `replace`, which goes through the tool registry as a real call would. The result is
 * checked in two ways: `readWord` gives the text as the model sees it, and `openPackage` gives the
 * XML parts, so that lost formatting or touched neighbours show up. File names are reused between
 * tests, so a test has to write its own file before it edits. `contract` and `budget` are the
 * shared starting documents, and expected results are often derived from them.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import JSZip from 'jszip'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { readWord } from '../../../base/documents/readWord'
import { getBackupService, initFileBackupService } from '../../../workspace/history/FileBackupService'
import { registerFileTools } from '../../files/registerFileTools'
import { ToolRegistry } from '../../registry/ToolRegistry'
import type { ToolResultRecord } from '../../registry/types'
import { openPackage } from '../testPackage'

/**
 * One folder serves the whole run. It is also passed as the workspace path, so the tests can name
 * files without a directory.
 */
const folder = mkdtempSync(join(tmpdir(), 'office-'))
const registry = new ToolRegistry()
/**
 * The callback runs the action at once, so no edit waits for a confirmation. `userName` supplies
 * the author of tracked changes, and `ownMarks` has the same name in its pattern: change both
 * together.
 */
const close = registerFileTools(registry, (_reason, _path, action) => action(), {
  userName: () => Promise.resolve('王小云'),
})
// `void` drops the return value, so Vitest neither waits for it nor takes it for a teardown
// function.
beforeAll(() => void initFileBackupService())
afterAll(() => {
  close()
  rmSync(folder, { recursive: true })
})

const inside = (name: string) => join(folder, name)

/**
 * Writes the parts as a compressed zip and returns the same bytes, so that a test can later prove
 * that a file is unchanged or fully restored. The content types written first are a bare
 * placeholder; parts that bring their own entry of that name, as `budget` does, overwrite it.
 */
async function put(name: string, parts: Record<string, string>): Promise<Buffer> {
  const file = new JSZip()
  file.file('[Content_Types].xml', '<Types/>')
  for (const [part, xml] of Object.entries(parts)) file.file(part, xml)
  const bytes = await file.generateAsync({ type: 'nodebuffer', compression: 'DEFLATE' })
  writeFileSync(inside(name), bytes)
  return bytes
}

/**
 * A refused edit rejects here, which is what the tests of error messages rely on. For
 * spreadsheets, `oldString` carries a cell address and `newString` the cell values instead of
 * text.
 */
const replace = async (filePath: string, oldString: string, newString: string, replaceAll = false) =>
  (await registry.executeTool(
    'replace-in-file',
    { filePath, oldString, newString, replaceAll },
    { workspacePath: folder, taskId: 't' },
  )) as ToolResultRecord

/**
 * The text goes into the XML as it is, so callers must escape it themselves, as in `&lt;全款&gt;`.
 * Without a look there is no `w:rPr` at all, which matters where tests compare the XML literally.
 */
const run = (text: string, look = '') => `<w:r>${look && `<w:rPr>${look}</w:rPr>`}<w:t>${text}</w:t></w:r>`
const paragraph = (runs: string, looks = '') => `<w:p><w:pPr>${looks}</w:pPr>${runs}</w:p>`
/**
 * An empty text gives a cell whose paragraph has no run. Filling in such a cell therefore has no
 * existing run to write into, as with the second cell of `row('一', '')`.
 */
const row = (...texts: string[]) =>
  `<w:tr>${texts.map((text) => `<w:tc><w:tcPr/><w:p>${text && run(text)}</w:p></w:tc>`).join('')}</w:tr>`
/**
 * The number 7 must match the `w:num` in the numbering part of `contract`, which leads on to the
 * abstract list 3. With level 1 and its pattern `%1.%2`, the first such paragraph is shown as 1.1.
 */
const listed = (level: number) => `<w:numPr><w:ilvl w:val="${level}"/><w:numId w:val="7"/></w:numPr>`
const level = (depth: number, text: string) =>
  `<w:lvl w:ilvl="${depth}"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="${text}"/></w:lvl>`
const field = (type: string) => `<w:r><w:fldChar w:fldCharType="${type}"/></w:r>`
/**
 * Packs the awkward cases into one document. The table of contents is a field that begins in the
 * first paragraph and ends in the second, and its stored text repeats the heading. The numbered
 * clause is split into three runs with different formatting, 今年 stands inside a tracked insertion
 * without an author, and the picture is plain text because it only has to come out unchanged.
 */
const contract = {
  'word/styles.xml': `<w:styles><w:style w:styleId="1"><w:name w:val="Heading 1"/></w:style></w:styles>`,
  'word/numbering.xml': `<w:numbering><w:abstractNum w:abstractNumId="3">${level(0, '%1.')}${level(1, '%1.%2')}</w:abstractNum><w:num w:numId="7"><w:abstractNumId w:val="3"/></w:num></w:numbering>`,
  'word/header1.xml': `<w:hdr>${paragraph(run('编号 HT-18'))}</w:hdr>`,
  'word/media/logo.png': 'picture',
  'word/document.xml': `<w:document><w:body>${[
    paragraph(
      `${field('begin')}<w:r><w:instrText> TOC \\o </w:instrText></w:r>${field('separate')}${run('付款')}`,
    ),
    paragraph(field('end')),
    paragraph(run('付款'), `<w:pStyle w:val="1"/>`),
    paragraph(
      run('甲方在', '<w:b/>') + run(' 30 日内一次') + run('付清 &lt;全款&gt;。', '<w:i/>'),
      listed(1),
    ),
    paragraph('<w:r><w:drawing><pic:pic/></w:drawing></w:r>'),
    paragraph(run('乙方：') + run('          ', '<w:u w:val="single"/>')),
    paragraph(`${run('日期：')}<w:ins w:id="1">${run('今年')}</w:ins>${run('三月')}`),
    `<w:tbl>${row('期次', '比例')}${row('一', '')}</w:tbl>`,
  ].join('')}<w:sectPr/></w:body></w:document>`,
}

// Each row holds the old text, the new text and a piece of what reading the file must show
// afterwards. Numbers and `#` marks exist only in the shown text: typing 1.2 in place of 1.1 still
// shows 1.1, because the list computes it. Matches may cross runs and insertions: replacing 年三 by
// 天 in 今年三月 leaves 今天月, although 今年 is a tracked insertion and 三月 is not.
test.each([
  ['在 30 日内一次付清', '分三期付清', '1.1 甲方分三期付清 <全款>。'],
  ['  1.1 甲方在', '  1.1 乙方 & 甲方在', '1.1 乙方 & 甲方在 30'],
  ['<全款>。', '<全款>：\n\n1.2 首付 30%；\n\n1.3 尾款 70%。', '1.2 首付 30%；\n\n  1.3 尾款 70%。'],
  ['# 付款\n', '# 付款方式\n\n见下。\n', '# 付款方式\n\n  1.1 见下。\n\n  1.2 甲方'],
  ['乙方：', '乙方：云桥公司', '乙方：云桥公司'],
  ['  1.1 甲方在', '  1.1 **甲方**自', '1.1 甲方自 30'],
  ['  1.1 甲方在 30 日内一次付清', '  1.2 甲方付清', '1.1 甲方付清 <全款>'],
  ['今年三月', '明年四月', '日期：明年四月'],
  ['年三', '天', '日期：今天月'],
  ['| 一 |  |', '| 一 | 30% |\n| 二 | 70% |', '| 期次 | 比例 |\n| --- | --- |\n| 一 | 30% |\n| 二 | 70% |'],
  ['  1.1 甲方在 30 日内一次付清 <全款>。\n\n', '', '# 付款\n\n[图片]'],
  ['[图片]\n乙方：', '乙方：', '<全款>。\n\n乙方：'],
  ['# 付款\n', '# 支付', '# 支付\n\n  1.1 甲方'],
  [
    '日期：',
    '| 品名 | 数量 | 单价 |\n| --- | --- | --- |\n| 纸 | 2 | 9 |\n\n日期：',
    '| 纸 | 2 | 9 |\n\n日期：今年',
  ],
  ['日期：今年', '|x| 是绝对值。\n\n日期：今年', '|x| 是绝对值。\n\n日期：今年'],
  ['HT-18', 'HT-19', '页眉：编号 HT-19'],
])('replaces %j by %j in a contract and keeps everything else', async (old, fresh, shown) => {
  await put('合同.docx', contract)
  await replace('合同.docx', old, fresh)
  const bytes = readFileSync(inside('合同.docx'))
  expect(await readWord(bytes)).toContain(shown)
  const parts = await openPackage(bytes)
  // Compares the parts as strings, so even a harmless rewrite of the styles or numbering would
  // count as a change. Exactly one part may differ: the header for HT-18, the body for the other
  // rows.
  const changed = Object.entries(contract).filter(([name, xml]) => parts[name] !== xml)
  expect(changed.map(([name]) => name)).toEqual([old === 'HT-18' ? 'word/header1.xml' : 'word/document.xml'])
})

// The replaced text starts in the plain run and ends in the italic one. The word 付清 is in both the
// old and the new text, so its run must stay whole, and the bold run before the match must stay as
// it was.
test('keeps the formatting of words, updates the table of contents, and returns the texts for the comparison', async () => {
  const before = await put('合同.docx', contract)
  const { _backupId: id } = await replace('合同.docx', '30 日内一次付清', '60 日内分次付清')
  expect(await getBackupService().getDiff(inside('合同.docx'), id)).toEqual({
    original: expect.stringContaining('甲方在 30 日内一次付清') as string,
    modified: expect.stringContaining('甲方在 60 日内分次付清') as string,
  })
  const { _backupId: newest } = await replace('合同.docx', '# 付款', '# 支付')
  const { 'word/document.xml': xml } = await openPackage(readFileSync(inside('合同.docx')))
  expect(xml).toContain('<w:rPr><w:b/></w:rPr><w:t>甲方在</w:t>')
  expect(xml).toContain('<w:rPr><w:i/></w:rPr><w:t>付清 &lt;全款&gt;。</w:t>')
  // One match is the heading and the other is its copy in the table of contents, which has to
  // follow although only the heading was edited.
  expect(xml!.match(/>支付</g)).toHaveLength(2)
  // Undoes the newer change first, since each step takes back the latest one. The result is
  // compared byte for byte, so the stored zip itself must come back, not just equal XML.
  for (const change of [newest, id]) await getBackupService().undoLatest(inside('合同.docx'), change!)
  expect(readFileSync(inside('合同.docx')).equals(before)).toBe(true)
})

// The third column is a fragment of the error message. `[目录]` is a label that only reading adds,
// so it can't be edited or removed. Text after the last bar counts as a cell: `| 一 |  |，其余再议`
// splits into three cells, but the table has two columns. Changing `#` to `##` would need another
// style, so it is refused too.
test.each([
  ['[目录]', '目次', '读取时加上的'],
  ['付款方式', '支付', '未找到 oldString'],
  ['| 一 |  |', '| 一 | 30% | 五月 |', '有 2 列'],
  ['| 一 |  |', '| 一 |  |，其余再议', '有 2 列'],
  ['[目录]\n', '', '读取时加上的'],
  ['# 付款', '## 付款', '标题级别'],
])('refuses to change %j to %j', async (old, fresh, reason) => {
  const before = await put('合同.docx', contract)
  await expect(replace('合同.docx', old, fresh)).rejects.toThrow(reason)
  // A refusal must come before anything is written, so the file still has its original bytes.
  expect(readFileSync(inside('合同.docx')).equals(before)).toBe(true)
})

const inserted = (id: number, runs: string) => `<w:ins w:id="${id}" w:author="周志强">${runs}</w:ins>`
/** Shortens the user's marks to their kind, because they contain a time. */
const ownMarks = (xml = '') =>
  xml
    .replace(/<w:(ins|del) w:id="\d+" w:author="王小云" w:date="[^"]*"/g, '<$1')
    .replace(/<\/w:(ins|del)>/g, '</$1>')

// This file doesn't track changes, so 为 simply becomes 是. The amount belongs to another author's
// insertion, so it is marked: the old amount as a deletion nested in that insertion, the new one
// as a separate insertion by the user. Both amounts stay bold.
test('marks a change of another person’s insertion as the user’s, and nothing else', async () => {
  const text = paragraph(run('押金为') + inserted(1, run('28,000', '<w:b/>')) + run('元'))
  await put('合同.docx', { 'word/document.xml': `<w:document><w:body>${text}</w:body></w:document>` })
  await replace('合同.docx', '押金为28,000元', '押金是30,000元')
  const { 'word/document.xml': xml } = await openPackage(readFileSync(inside('合同.docx')))
  const bold = '<w:rPr><w:b/></w:rPr>'
  const others = `<w:r>${bold}</w:r><del><w:r>${bold}<w:delText xml:space="preserve">28,000</w:delText></w:r></del>`
  const own = `<ins><w:r>${bold}<w:t xml:space="preserve">30,000</w:t></w:r></ins>`
  // `ownMarks` shortens every closing tag, including that of the other author's insertion, so the
  // expected text has to do the same. The opening tag keeps its author. The final `<w:ins` shows
  // that the other insertion is opened again after the user's text.
  expect(ownMarks(xml)).toContain(
    `押金是</w:t></w:r>${inserted(1, others).replace('</w:ins>', '</ins>')}${own}<w:ins`,
  )
  expect(await readWord(readFileSync(inside('合同.docx')))).toMatch(
    /周志强 增加「28,000」\n王小云 把「28,000」改成「30,000」$/,
  )
})

// The edits build on each other, so their order matters. The row 一 becomes 二, a row 三 is added,
// and then the row 二 is removed. Since 二 and 70% were the user's own tracked insertions, they
// vanish, and the list of changes shows only 一 replaced by 三 10%.
test('marks every change where the file tracks them: texts, paragraphs and rows', async () => {
  await put('合同.docx', { ...contract, 'word/settings.xml': '<w:settings><w:trackRevisions/></w:settings>' })
  await replace('合同.docx', '付清 <全款>。', '付清。\n\n另议。')
  await replace('合同.docx', '| 一 |  |', '| 二 | 70% |')
  await replace('合同.docx', '乙方：', '')
  await replace('合同.docx', '| 二 | 70% |', '| 二 | 70% |\n| 三 | 10% |')
  await replace('合同.docx', '| 二 | 70% |\n', '')
  const text = await readWord(readFileSync(inside('合同.docx')))
  expect(text).toContain('| 期次 | 比例 |\n| --- | --- |\n| 三 | 10% |')
  // The list stands at the end of the text. 增加「今年」 has no name in front because that insertion in
  // `contract` has no author.
  expect(text.split('\n').slice(-5)).toEqual([
    '王小云 删去「<全款>」',
    '王小云 增加「另议。」',
    '王小云 删去「乙方：」',
    '增加「今年」',
    '王小云 把「一」改成「三 10%」',
  ])
  // Reads just two lines, so the list at the end is cut off. The note must still announce its 5
  // entries, the same five as above.
  const start = { path: inside('合同.docx'), limit: 2 }
  const { note } = (await registry.executeTool('file-read', start, {
    workspacePath: folder,
  })) as ToolResultRecord
  expect(note).toContain('末尾还有 5 条批注和修订')
  const { 'word/document.xml': xml } = await openPackage(readFileSync(inside('合同.docx')))
  // The mark in the paragraph properties deletes the paragraph itself, not only its text. Without
  // it, accepting the changes would leave an empty paragraph.
  expect(ownMarks(xml)).toContain('<w:pPr><w:rPr><del/></w:rPr></w:pPr><del>')
  expect(ownMarks(xml)).toContain('<w:tr><w:trPr><ins/></w:trPr>')
  expect(ownMarks(xml)).toContain('<w:tr><w:trPr><del/></w:trPr>')
})

// Adding and then removing a paragraph or a row must give back the exact original XML, with no
// leftover marks. Text that was there before is different: once 乙方： has become 承租方： and that is
// removed, 承租 disappears, but the deletion of 乙方： stays recorded.
test('removes the user’s own tracked insertions without a mark', async () => {
  await put('合同.docx', { ...contract, 'word/settings.xml': '<w:settings><w:trackRevisions/></w:settings>' })
  await replace('合同.docx', '付清 <全款>。', '付清 <全款>。\n\n另议。')
  await replace('合同.docx', '另议。\n', '')
  await replace('合同.docx', '| 一 |  |', '| 一 |  |\n| 二 | 70% |')
  await replace('合同.docx', '| 二 | 70% |\n', '')
  const { 'word/document.xml': restored } = await openPackage(readFileSync(inside('合同.docx')))
  expect(restored).toBe(contract['word/document.xml'])
  await replace('合同.docx', '乙方：', '承租方：')
  await replace('合同.docx', '承租方：', '')
  const text = await readWord(readFileSync(inside('合同.docx')))
  expect(text).toContain('王小云 删去「乙方：」')
  expect(text).not.toContain('承租')
})

/**
 * Word has several ways to store a box that look alike when read. This one is a form field whose
 * state is a setting; the next is a content control that also holds the visible character, so both
 * must change; the third is a single symbol whose character code is the state.
 */
const formField = `<w:r><w:fldChar w:fldCharType="begin"><w:ffData><w:checkBox><w:default w:val="0"/></w:checkBox></w:ffData></w:fldChar></w:r><w:r><w:instrText> FORMCHECKBOX </w:instrText></w:r>${field('end')}`
const boxControl = `<w:sdt><w:sdtPr><w14:checkbox><w14:checked w14:val="0"/><w14:checkedState w14:val="2612"/></w14:checkbox></w:sdtPr><w:sdtContent>${run('☐')}</w:sdtContent></w:sdt>`
const symbol = (code: string) => `<w:r><w:sym w:font="Wingdings" w:char="${code}"/></w:r>`

test.each([
  ['a form field', formField, '<w:default w:val="0"/><w:checked w:val="1"/>'],
  ['a content control', boxControl, /<w14:checked w14:val="1"\/>.*<w:t>☒<\/w:t>/],
  ['a symbol', symbol('F0A8'), symbol('F0FE')],
])('ticks a box that is %s', async (_, box, ticked) => {
  const text = paragraph(`${run('性别：')}${box}${run(' 男 ')}${symbol('F0FE')}${run(' 女')}`)
  await put('表.docx', { 'word/document.xml': `<w:document><w:body>${text}</w:body></w:document>` })
  // Adding a second box isn't a change of state, so it is refused. The file must stay usable for
  // the next call, which ticks one box and clears the other in the same edit.
  await expect(replace('表.docx', '☐ 男', '☑☐ 男')).rejects.toThrow('只把 ☐ 换成 ☑')
  await replace('表.docx', '☐ 男 ☑ 女', '☑ 男 ☐ 女')
  const bytes = readFileSync(inside('表.docx'))
  expect(await readWord(bytes)).toBe('性别：☑ 男 ☐ 女')
  const { 'word/document.xml': xml } = await openPackage(bytes)
  // `toMatch` accepts a string as well as a pattern, which lets the row for the content control
  // check two distant places.
  expect(xml).toMatch(ticked)
  expect(xml).toContain(`${symbol('F0A8')}${run(' 女')}`)
})

// The row to copy carries a comment reference. A copy of it would point to the same comment twice,
// so exactly one may remain.
test('copies no comment into a new row', async () => {
  const commented = `<w:tr><w:tc><w:p>${run('一')}<w:r><w:commentReference w:id="1"/></w:r></w:p></w:tc></w:tr>`
  await put('表.docx', {
    'word/document.xml': `<w:document><w:tbl>${row('期次')}${commented}</w:tbl></w:document>`,
  })
  await replace('表.docx', '| 一 |', '| 一 |\n| 二 |')
  const { 'word/document.xml': xml } = await openPackage(readFileSync(inside('表.docx')))
  expect(xml).toContain('>二<')
  expect(xml!.match(/<w:commentReference/g)).toHaveLength(1)
})

// The 3 in the footer is the stored result of a page field, so the new text has to go before and
// after the field instead of replacing it. The text box hangs on a run of the paragraph 日期, yet
// its own text must survive when that paragraph goes.
test('text goes around a page number, and a removed paragraph leaves its text box', async () => {
  const page = `${field('begin')}<w:r><w:instrText> PAGE </w:instrText></w:r>${field('separate')}${run('3')}${field('end')}`
  const box = `<w:r><w:pict><v:shape><v:textbox><w:txbxContent>${paragraph(run('附注'))}</w:txbxContent></v:textbox></v:shape></w:pict></w:r>`
  await put('信.docx', {
    'word/document.xml': `<w:document><w:body>${paragraph(run('日期') + box)}${paragraph(run('正文'))}</w:body></w:document>`,
    'word/footer1.xml': `<w:ftr>${paragraph(page, '<w:jc/>')}</w:ftr>`,
  })
  await replace('信.docx', '页脚：3', '页脚：第 3 页')
  await replace('信.docx', '日期\n', '')
  const text = await readWord(readFileSync(inside('信.docx')))
  expect(text).toBe('附注\n\n正文\n\n页脚：第 3 页')
  await replace('信.docx', '附注\n正文', '正文')
})

// All three lines are in one paragraph, separated by breaks, so removing a line means removing its
// control and one break, not a paragraph. The two controls touch, and the new value must be
// divided between them.
test('fills in adjacent form controls, and removes a line of them', async () => {
  const control = (text: string) =>
    `<w:sdt><w:sdtPr><w:showingPlcHdr/><w:text/></w:sdtPr><w:sdtContent>${run(text)}</w:sdtContent></w:sdt>`
  const lineBreak = '<w:r><w:br/></w:r>'
  const address = [
    run('地址：') + control('邮编') + control('城市'),
    run('电话：') + control('号码'),
    run('完'),
  ]
  const xml = `<w:document><w:body>${paragraph(address.join(lineBreak))}</w:body></w:document>`
  await put('表.docx', { 'word/document.xml': xml })
  await replace('表.docx', '邮编城市', '100020 北京')
  await replace('表.docx', '电话：号码\n', '')
  const bytes = readFileSync(inside('表.docx'))
  expect(await readWord(bytes)).toBe('地址：100020 北京\n完')
  // The flag marks a control's content as a placeholder, so it must go once real text is filled
  // in. The third control disappears together with its line.
  expect((await openPackage(bytes))['word/document.xml']).not.toContain('showingPlcHdr')
  await expect(replace('表.docx', '地址：100020', '住址 200030')).rejects.toThrow('表单控件的边界')
})

const shape = (...texts: string[]) =>
  `<p:sp><p:txBody>${texts.map((text) => `<a:p><a:pPr lvl="1"/><a:r><a:rPr b="1"/><a:t>${text}</a:t></a:r><a:endParaRPr/></a:p>`).join('')}</p:txBody></p:sp>`
const relation = (id: string, target: string) =>
  `<Relationships><Relationship Id="${id}" Target="${target}"/></Relationships>`

// A cell or header without a paragraph is not valid in Word. The first cell has two paragraphs,
// shown as `甲<br>乙`; clearing it may remove one of them but must leave the other, empty.
test('a cell and a header keep one paragraph when all their text is removed', async () => {
  const cell = `<w:tc>${paragraph(run('甲'))}${paragraph(run('乙'))}</w:tc><w:tc>${paragraph(run('丙'))}</w:tc>`
  await put('表.docx', {
    'word/document.xml': `<w:document><w:body><w:tbl><w:tr>${cell}</w:tr></w:tbl></w:body></w:document>`,
    'word/header1.xml': contract['word/header1.xml'],
  })
  await replace('表.docx', '| 甲<br>乙 | 丙 |', '|  | 丙 |')
  await replace('表.docx', '页眉：编号 HT-18', '')
  const parts = await openPackage(readFileSync(inside('表.docx')))
  expect(parts['word/document.xml']).toMatch(/<w:tc><w:p>.*<\/w:p><\/w:tc><w:tc>/)
  expect(parts['word/document.xml']).not.toMatch(/甲|乙/)
  expect(parts['word/header1.xml']).toMatch(/<w:p>.*<\/w:p><\/w:hdr>/)
})

test('a line added to a slide is formatted like the one before it', async () => {
  await put('发布.pptx', {
    'ppt/presentation.xml': '<p:presentation><p:sldIdLst><p:sldId r:id="r1"/></p:sldIdLst></p:presentation>',
    'ppt/_rels/presentation.xml.rels': relation('r1', 'slides/slide1.xml'),
    'ppt/slides/slide1.xml': `<p:sld>${shape('目标', '三月上线')}</p:sld>`,
  })
  await replace('发布.pptx', '三月上线', '四月上线\n五月推广')
  const { 'ppt/slides/slide1.xml': xml } = await openPackage(readFileSync(inside('发布.pptx')))
  const line = (text: string) => `<a:p><a:pPr lvl="1"/><a:r><a:rPr b="1"/><a:t>${text}</a:t></a:r>`
  // The new paragraph takes over the level and the bold run, but `a:endParaRPr` stays with the
  // first one only.
  expect(xml).toContain(`${line('四月上线')}<a:endParaRPr/></a:p>${line('五月推广')}</a:p>`)
})

const main =
  'xmlns="http://schemas.openxmlformats.org/spreadsheetml/2006/main" xmlns:r="http://schemas.openxmlformats.org/officeDocument/2006/relationships"'
const kind = 'application/vnd.openxmlformats-officedocument.spreadsheetml'
const override = (part: string, type: string) =>
  `<Override PartName="/xl/${part}.xml" ContentType="${kind}.${type}+xml"/>`
/**
 * B1 and B2 share the formula `A1*2`, whose text is stored only in B1. The second sheet depends on
 * this one: its A1 is B1+1, that is 4+1=5. The formats of C1 and D1 decide how a date or
 * percentage typed there is stored.
 */
const budget = {
  '[Content_Types].xml': `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">${override('workbook', 'sheet.main')}${override('worksheets/sheet1', 'worksheet')}${override('worksheets/sheet2', 'worksheet')}</Types>`,
  'xl/workbook.xml': `<workbook ${main}><sheets><sheet name="预算" sheetId="1" r:id="r1"/><sheet name="汇总" sheetId="2" r:id="r2"/></sheets><definedNames><definedName name="税率">0.13</definedName></definedNames></workbook>`,
  'xl/_rels/workbook.xml.rels':
    '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="r1" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/worksheet" Target="worksheets/sheet1.xml"/><Relationship Id="r2" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/worksheet" Target="worksheets/sheet2.xml"/></Relationships>',
  'xl/styles.xml': `<styleSheet ${main}><cellXfs><xf numFmtId="0"/><xf numFmtId="14"/><xf numFmtId="9"/></cellXfs></styleSheet>`,
  'xl/drawings/drawing1.xml': '<wsDr><oneCellAnchor/></wsDr>',
  'xl/worksheets/sheet1.xml': `<worksheet ${main}><sheetData><row r="1"><c r="A1"><v>2</v></c><c r="B1"><f t="shared" ref="B1:B2" si="0">A1*2</f><v>4</v></c><c r="C1" s="1"><v>45000</v></c><c r="D1" s="2"><v>0.5</v></c></row><row r="2"><c r="A2"><v>3</v></c><c r="B2"><f t="shared" si="0"/><v>6</v></c></row></sheetData><mergeCells><mergeCell ref="A4:B4"/></mergeCells></worksheet>`,
  'xl/worksheets/sheet2.xml': `<worksheet ${main}><sheetData><row r="1"><c r="A1"><f>预算!B1+1</f><v>5</v></c><c r="B1"><f>预算!A2</f><v>3</v></c></row></sheetData></worksheet>`,
}

// The third column must appear in the first sheet; the fourth replaces the stored 5 in the second.
// Writing 7 to A1 makes B1 14 and the dependent cell 15. `¥1,349.50` becomes a number in A1, which
// held one, but stays text in the empty A5, and 0012 stays text with its zeros. Formulas are
// checked and normalized as well: the full-width comma becomes a plain one.
test.each([
  ['预算!A1', '7', '<c r="A1"><v>7</v></c>', '<v>15</v>'],
  [
    '预算!C1:D1',
    '2026-03-01\t30%',
    '<c r="C1" s="1"><v>46082</v></c><c r="D1" s="2"><v>0.3</v></c>',
    '<v>5</v>',
  ],
  // The other cell of a shared formula gets a formula of its own.
  ['预算!B1', '9', '<c r="B1"><v>9</v></c>', '<v>10</v>', '<f>A2*2</f><v>6</v>'],
  ['预算!B1', '=TODAY()', '<c r="B1"><f>TODAY()</f></c>', ''],
  ['预算!A3', '0012', '<row r="3"><c r="A3" t="inlineStr">', '<v>5</v>'],
  ['预算!A1', '¥1,349.50', '<c r="A1"><v>1349.5</v></c>', '<v>2700</v>'],
  ['预算!A5', '¥1,349.50', '<c r="A5" t="inlineStr">', '<v>5</v>'],
  ['预算!C2', '=IFNA(汇总!B1，0)+税率', `<f>_xlfn.IFNA('汇总'!B1,0)+税率</f>`, '<v>5</v>'],
  ['预算!C2', '=SUM(A1:A2*2)', '<f t="array" ref="C2">SUM(A1:A2*2)</f>', '<v>5</v>'],
  ['预算!C2', '=SUM(表[数量])', '<f>SUM(表[数量])</f>', '<v>5</v>'],
  ['预算!C2', '=A2&"元"', '<c r="C2" s="1" t="str"><f>A2&amp;"元"</f><v>3元</v></c></row>', '<v>5</v>'],
])(
  'sets the cell %s to %j and recalculates dependent cells',
  async (address, value, xml, result, more = '') => {
    await put('预算.xlsx', budget)
    await replace('预算.xlsx', address, value)
    const parts = await openPackage(readFileSync(inside('预算.xlsx')))
    expect(parts['xl/worksheets/sheet1.xml']).toContain(xml)
    expect(parts['xl/worksheets/sheet1.xml']).toContain(more)
    // The expected sheet is the original with one value exchanged, so the rest of its XML,
    // including formulas, must be identical.
    const other = budget['xl/worksheets/sheet2.xml'].replace('<v>5</v>', result)
    expect(parts['xl/worksheets/sheet2.xml']).toBe(other)
    expect(parts['xl/drawings/drawing1.xml']).toBe(budget['xl/drawings/drawing1.xml'])
  },
)

// The stored results of B1 and B2 are stripped, so they have to be calculated before the sum:
// 7+3+14+6=30. The sheet name starts with a digit and stands unquoted in the formula, which must
// still be understood.
test('the sum of a changed cell includes formulas without stored results', async () => {
  const sheet = budget['xl/worksheets/sheet1.xml'].replace(/<v>[46]<\/v>/g, '')
  const other = budget['xl/worksheets/sheet2.xml'].replace('预算!B1+1', 'SUM(1月!A1:B2)')
  await put('预算.xlsx', {
    ...budget,
    'xl/workbook.xml': budget['xl/workbook.xml'].replace('预算', '1月'),
    'xl/worksheets/sheet1.xml': sheet,
    'xl/worksheets/sheet2.xml': other,
  })
  await replace('预算.xlsx', '1月!A1', '7')
  const parts = await openPackage(readFileSync(inside('预算.xlsx')))
  expect(parts['xl/worksheets/sheet2.xml']).toContain('<f>SUM(1月!A1:B2)</f><v>30</v>')
})

// A tab separates the values for neighbouring cells. The 9 overwrites the formula in B1, so the
// note has to quote it. Cells that are merely recalculated, such as the one in the second sheet,
// must not add lines to the comparison.
test('names the formulas that values replace, and shows only the changed cells in the comparison', async () => {
  await put('预算.xlsx', budget)
  const { note, _backupId: id } = await replace('预算.xlsx', '预算!A1:B1', '7\t9')
  expect(note).toContain('这里原来是公式：B1 =A1*2。')
  const { original, modified } = (await getBackupService().getDiff(inside('预算.xlsx'), id))!
  expect(original.split('\n').filter((line) => !modified.includes(line))).toEqual([
    '| 1 | 2 | =A1*2 | 45000 | 0.5 |',
  ])
  // B1 now holds the plain value 9, so writing a formula there loses none and needs no note.
  expect((await replace('预算.xlsx', '预算!B1', '=A1*3')).note).toBeUndefined()
})

// The column names 2 and 4 repeat the header cells A1 and B1. Renaming A1 must update both the
// column and the formula that refers to it, and writing to row 3 extends the table and its filter
// to A1:B3. A second header called 单价 is refused, because column names must be unique within a
// table.
test('a table is renamed with its header cells and grows with a row written directly below it', async () => {
  const type = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/table'
  const table = `<table ${main} ref="A1:B2"><autoFilter ref="A1:B2"/><tableColumns count="2"><tableColumn id="1" name="2"/><tableColumn id="2" name="4"><calculatedColumnFormula>表[[#This Row],[2]]*2</calculatedColumnFormula></tableColumn></tableColumns></table>`
  await put('预算.xlsx', {
    ...budget,
    'xl/worksheets/_rels/sheet1.xml.rels': `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="t1" Type="${type}" Target="../tables/table1.xml"/></Relationships>`,
    'xl/tables/table1.xml': table,
  })
  await replace('预算.xlsx', '预算!A1', '单价')
  await replace('预算.xlsx', '预算!A3:B3', '5\t10')
  const parts = await openPackage(readFileSync(inside('预算.xlsx')))
  expect(parts['xl/tables/table1.xml']).toBe(
    table.replace('name="2"', 'name="单价"').replace('[2]', '[单价]').replaceAll('A1:B2', 'A1:B3'),
  )
  await expect(replace('预算.xlsx', '预算!B1', '单价')).rejects.toThrow('重名')
})

// B4 lies inside the merged area A4:B4 but isn't its first cell. `A1:B1` needs two values and gets
// one. The last two rows show that a formula is checked before it is written: for its brackets and
// for the sheets it names.
test.each([
  ['45000', '1', 'oldString 写单元格或区域'],
  ['A1', '1', '请写出工作表名'],
  ['预算!B4', '1', '合并的单元格'],
  ['预算!A1:B1', '1', '1 行 2 列'],
  ['预算!C1', '=SUM(A1:A2', '括号没有闭合'],
  ['预算!C1', '=决算!A1', '工作表「决算」不存在'],
])('refuses to write to %s', async (address, value, reason) => {
  await put('预算.xlsx', budget)
  await expect(replace('预算.xlsx', address, value)).rejects.toThrow(reason)
})

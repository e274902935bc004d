import ExcelJS from 'exceljs'
import { expect, it } from 'vitest'
import { openPackage } from '../testPackage'
import { prepareWorkbook, type SheetSpec } from './prepareWorkbook'
import { packWorkbook } from './packWorkbook'
import { workbookMarkdown } from './workbookMarkdown'

async function write(...sheets: SheetSpec[]) {
  const { workbook, notes } = prepareWorkbook({ title: '预算', sheets })
  const bytes = await packWorkbook(workbook)
  await openPackage(bytes)
  const file = new ExcelJS.Workbook()
  await file.xlsx.load(bytes.buffer as ArrayBuffer)
  return { file, notes, sheet: file.worksheets[0]! }
}

it('writes headers, styles, a filter and a frozen header', async () => {
  const { sheet } = await write({
    name: '报价',
    headers: ['品名', { value: '单价', bold: true }],
    rows: [
      [
        '键盘',
        { value: 199, numberFormat: '#,##0.00', align: 'right', fillColor: '#FFF2CC', border: 'solid' },
      ],
      { cells: [{ value: '合计', fontColor: 'red', border: false }], height: 24 },
    ],
    columnWidths: [20],
    autoFilter: true,
  })
  expect(sheet.getCell('A1')).toMatchObject({ font: { bold: true, color: { argb: 'FFFFFFFF' } } })
  expect(sheet.getCell('B1').fill).toMatchObject({ pattern: 'none' })
  expect(sheet.getCell('B2')).toMatchObject({
    value: 199,
    numFmt: '#,##0.00',
    alignment: { horizontal: 'right' },
    fill: { fgColor: { argb: 'FFFFF2CC' } },
    border: { top: { style: 'thin' } },
  })
  expect(sheet.getCell('A3').border.top).toBeUndefined()
  expect(sheet.getCell('A3').font.color).toBeUndefined()
  expect([sheet.getRow(1).height, sheet.getRow(3).height, sheet.getColumn(1).width]).toEqual([30, 24, 20])
  expect(sheet.autoFilter).toBe('A1:B3')
  expect(sheet.views[0]).toMatchObject({ state: 'frozen', ySplit: 1, activeCell: 'A2' })
  expect((await write({ name: '无表头', rows: [[1]] })).sheet.views[0]).toMatchObject({ state: 'normal' })
})

it('gives each cell under a merged one its format, because each draws a part of the border', async () => {
  const rows = [['说明', '会被盖住'], [1]]
  const { workbook } = prepareWorkbook({ title: '表', sheets: [{ name: '表', rows, merges: ['A1:C1'] }] })
  const { 'xl/worksheets/sheet1.xml': xml = '' } = await openPackage(await packWorkbook(workbook))
  const [, style] = /<c r="A1" s="(\d+)"/.exec(xml)!
  expect(xml).toContain(`<c r="B1" s="${style}"/><c r="C1" s="${style}"/></row><row r="2"><c `)
})

it('writes formulas with correct totals', async () => {
  const { file, sheet, notes } = await write(
    {
      name: '收入/支出',
      headers: ['项', '数', '价', '计'],
      rows: [
        ['007', '4', '12,500.00', { formula: '=B2*C2' }],
        ['=A', 35, '5%', '=B3*C3'],
        ['合计', '', '', { formula: 'SUM（D2：D3）' }],
      ],
    },
    {
      name: '汇总',
      rows: [[{ formula: `'收入/支出'!D4+IFS(1>0,1,TRUE,"，")` }, "=SUM(('收入/支出'!B2:B3>5)*1)"]],
    },
  )
  const values = (row: number) => (sheet.getRow(row).values as unknown[]).slice(1)
  expect(values(2)).toEqual(['007', 4, 12500, { formula: 'B2*C2', result: 50000 }])
  expect(sheet.getCell('C2').numFmt).toBe('#,##0.00')
  expect(values(3)).toEqual(['=A', 35, 0.05, { formula: 'B3*C3', result: 1.75 }])
  expect(sheet.getCell('D4').value).toEqual({ formula: 'SUM(D2:D3)', result: 50001.75 })
  expect(file.worksheets[1]!.getCell('A1').value).toEqual({
    formula: `'收入_支出'!D4+_xlfn.IFS(1>0,1,TRUE,"，")`,
    result: 50002.75,
  })
  expect(file.worksheets[1]!.getCell('B1').value).toMatchObject({ shareType: 'array', ref: 'B1' })
  expect(notes).toEqual([expect.stringContaining('A3「=A」不是可用的公式，已按文字写入')])
})

it.each([
  ['SUM(A1:A3', '括号没有闭合'],
  ['A1+', '公式不完整'],
  ['A1 B1', '前面缺少运算符'],
  ['单价*数量', '名称「单价」不存在'],
  ["cmd|' /C calc'!A0", '名称「cmd」不存在'],
  ['表9!A1', '工作表「表9」不存在，可引用的有：表'],
  ['SUM(B1:B4)', '引用了自身所在的单元格'],
  ['ZZZ1', '超出了工作表'],
  ['FILTER(A1:A3,A1:A3>1)', '占用多个单元格'],
  ['SUMM(A1:A3)', '没有可用的函数「SUMM」'],
  ['WEBSERVICE("https://example.com/?"&A1)', '没有可用的函数「WEBSERVICE」'],
  ['HYPERLINK("file:///etc/passwd")', 'HYPERLINK 的地址'],
  ['ROUND(A1)', '函数 ROUND 需要 2 个参数，实际有 1 个'],
  ['A2*A4', 'A4 是文字「数量」，不能参与计算'],
  ['{A1}', '花括号'],
  [`A1&"${'字'.repeat(256)}"`, '最多 255 字'],
])('refuses the formula %s', (formula, message) => {
  const sheets = [{ name: '表', rows: [[1], [2], [3, { formula }], ['数量']] }]
  const given = formula.length > 60 ? `${formula.slice(0, 60)}…` : formula
  expect(() => prepareWorkbook({ title: '预算', sheets })).toThrow(`工作表「表」的 B3 公式「${given}」有误：`)
  expect(() => prepareWorkbook({ title: '预算', sheets })).toThrow(message)
})

it.each([
  ['no sheets', [], '至少需要一个工作表'],
  ['rows by name', [{ name: '表', rows: [{ name: 'a', qty: 3 }] }], '每行应为单元格数组'],
  ['a row of text', [{ name: '表', rows: ['a'] }], '每行应为单元格数组'],
  [
    'a cell without value',
    [{ name: '表', headers: ['a'], rows: [[{ text: 'a' }]] }],
    '工作表「表」的 A2：单元格应为',
  ],
  ['a text that Excel would cut', [{ name: '表', rows: [['字'.repeat(32_768)]] }], '文本过长'],
])('refuses %s', (_, sheets, message) => {
  expect(() => prepareWorkbook({ title: '预算', sheets })).toThrow(message)
})

it("changes sheet names that Excel doesn't allow, and skips invalid merges", async () => {
  const evil = 'a\u0000<b>&"\' \uDC00 😀'
  const { file, notes } = await write(
    {
      name: '收入/支出',
      rows: [[evil, 'b', { value: 1, numberFormat: '0.00 USD' }]],
      merges: ['A1:B1', 'B1:C1', 'A:XFD', 'x'],
    },
    { name: 'History' },
    { name: '收入?支出', headers: [] },
    { name: '名'.repeat(40) },
    { name: "'" },
  )
  const names = ['收入_支出', 'History (2)', '收入_支出 (2)', '名'.repeat(31), '工作表5']
  expect(file.worksheets.map((sheet) => sheet.name)).toEqual(names)
  expect(file.worksheets[0]!.getCell('A1').value).toBe('a<b>&"\'  😀')
  expect(file.worksheets[0]!.getCell('C1').numFmt).toBe('0.00 "USD"')
  expect(notes.map((note) => note.replace('工作表「收入_支出」', ''))).toEqual([
    '合并 A1:B1 后只显示左上角单元格的内容',
    '合并单元格失败: B1:C1 - 与其他合并区域重叠',
    '合并单元格失败: A:XFD - 区域过大',
    '合并单元格失败: x - 不是有效的区域',
  ])
})

it('writes the tables as Markdown', () => {
  const sheets = [
    { name: '表', headers: ['品名', 'qty'], rows: [['键盘', 2], [{ formula: 'B2*2' }]], merges: ['A1:B1'] },
  ]
  expect(workbookMarkdown('预算', sheets)).toBe(
    '# 预算\n\n## 表\n\n| 品名    | qty |\n| ----- | --- |\n| 键盘    | 2   |\n| =B2*2 |\n\n_合并单元格: A1:B1_\n',
  )
})

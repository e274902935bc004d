/*
 * Runs formulas through `prepareWorkbook` and compares the results stored in the prepared cells,
 * so parsing, cell references and rounding are checked together. An expected `undefined` means
 * that no reliable result exists, while an object with `error` stands for an error that Excel
 * itself would show.
 */
import { expect, it } from 'vitest'
import { prepareWorkbook } from '../../../tools/documents/sheets/prepareWorkbook'

/** Returns the result of a formula in the last cell of a payroll sheet. */
function calculate(formula: string) {
  // The header takes row 1, so the people fill rows 2 to 4 and the formula lands in A5, which is
  // why ROW()-1 gives 4. D4 stays empty because the third person has no rate, and E9 lies outside
  // the filled cells.
  const rows = [
    ['张三', '研发', 8500, 0.105],
    ['李四', '销售', 6200.5, 0.08],
    ['王五', '研发', 7000],
    [{ formula }],
  ]
  const { workbook } = prepareWorkbook({ title: '账', sheets: [{ name: '账', headers: ['名'], rows }] })
  return workbook.sheets[0]!.rows.at(-1)!.cells[0]!.result
}

it.each([
  ['C2*D2', 892.5],
  ['-2^2+10%', 4.1],
  ['2^3^2', 64],
  ['0.1+0.2', 0.3],
  ['ROUND(1.005,2)+ROUND(-2.5,0)', -1.99],
  ['SUM(C2:C4,1)', 21701.5],
  ['IF(C2>=8000,"高","低")&LEFT(B2,1)', '高研'],
  ['SUMIF(B2:B4,"研发",C2:C4)', 15500],
  ['COUNTIFS(B2:B4,B2,C2:C4,">7000")', 1],
  ['SUMPRODUCT((B2:B4="研发")*C2:C4)', 15500],
  ['SUMPRODUCT(C2:C4,D2:D4)', 1388.54],
  ['VLOOKUP("李四",A2:D4,3,FALSE)', 6200.5],
  ['VLOOKUP(15,{1,2},2)', undefined],
  ['INDEX(A2:A4,MATCH(7000,C2:C4,0))', '王五'],
  ['IFERROR(C2/E9,"-")', '-'],
  ['C2/E9', { error: '#DIV/0!' }],
  ['VLOOKUP("赵六",A2:D4,3,FALSE)', { error: '#N/A' }],
  ['SUBTOTAL(9,C2:C4)', 21700.5],
  ['E9', 0],
  ['IF(ISNUMBER(MATCH("赵六",A2:A4,0)),"有","无")', '无'],
  ['IF(ISNA(VLOOKUP("赵六",A2:D4,3,FALSE)),0,1)', 0],
  ['LOOKUP(1,0/((A2:A4="王五")*(B2:B4="研发")),C2:C4)', 7000],
  ['COUNTIF(D2:D4,"")', 1],
  ['OR(TRUE,C2/E9)', { error: '#DIV/0!' }],
  ['TEXT(A2,"0.00")', '张三'],
  ['ROW()-1', 4],
  ['TODAY()', undefined],
  ['EDATE(DATE(2026,1,31),1)-DATE(2026,1,31)', 28],
  ['SUMPRODUCT((LEFT(B2:B4,1)="研")*C2:C4)', 15500],
  ['TEXT(C2*D2,"#,##0.00")', '892.50'],
  ['TEXT(C2,"mmm")', undefined],
  ['PMT(0,10,1000)', -100],
])('calculates %s', (formula, result) => {
  expect(calculate(formula)).toEqual(result)
})

it('returns no result for a circular reference', () => {
  // Without headers these cells are A1 and B1, so each formula needs the other one first.
  const rows = [[{ formula: 'B1+1' }, { formula: 'A1+1' }]]
  const { workbook } = prepareWorkbook({ title: '账', sheets: [{ name: '账', rows }] })
  expect(workbook.sheets[0]!.rows[0]!.cells.map(({ result }) => result)).toEqual([undefined, undefined])
})

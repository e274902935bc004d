/*
 * Runs whole workbooks through `prepareWorkbook` to check that amounts written as texts become
 * numbers once a formula sums them. The cases cover the value, the formats of the cell and its
 * total, the note on mixed units, and the time needed for long running sums.
 */
import { expect, it } from 'vitest'
import { prepareWorkbook } from '../prepareWorkbook'

/** Returns the last column of a sheet whose last row is the sum. */
function sumUp(...values: unknown[]) {
  // The header takes row 1, so three values are summed as A2:A4.
  const rows = [...values.map((value) => [value]), [{ formula: `SUM(A2:A${values.length + 1})` }]]
  const { workbook, notes } = prepareWorkbook({
    title: '账',
    sheets: [{ name: '账', headers: ['金额'], rows }],
  })
  const cells = workbook.sheets[0]!.rows.map((row) => row.cells[0]!)
  return { cells: cells.map(({ value, numberFormat }) => [value, numberFormat]), notes }
}

// Each case holds the input, the stored value, its format and the format of the total. Texts such
// as "007" and the impossible date "2025-02-30" have to stay as they are.
it.each([
  ['¥662.00', 662, '¥0.00', '¥#,##0.00'],
  ['￥1,299', 1299, '¥#,##0', '¥#,##0'],
  ['240元', 240, '0"元"', '#,##0"元"'],
  ['-$5.5', -5.5, '$0.00', '$#,##0.00'],
  ['RMB 2,199.00', 2199, '"RMB "#,##0.00', '"RMB "#,##0.00'],
  ['12 台', 12, '0"台"', '#,##0"台"'],
  ['1.25万', 12_500, '#,##0', '#,##0'],
  ['3亿元', 300_000_000, '#,##0"元"', '#,##0"元"'],
  ['30%', 0.3, '0%', '0%'],
  [1234.5, 1234.5, '#,##0.00', '#,##0.00'],
  ['007', '007', undefined, undefined],
  ['2025-04-01', 45_748, 'yyyy-mm-dd', undefined],
  ['2025-02-30', '2025-02-30', undefined, undefined],
  ['12月', '12月', undefined, undefined],
])('adds up %j', (given, value, format, totalFormat) => {
  expect(sumUp(given)).toEqual({
    cells: [
      [value, format],
      [undefined, totalFormat],
    ],
    notes: [],
  })
})

it('reports a sum that mixes currencies', () => {
  // "¥" and "元" count as one unit, so the note names only two. The plain 4 below has no unit and
  // causes no note.
  expect(sumUp('¥5', '3元', '$4').notes).toEqual([expect.stringContaining('A2:A4 混有不同单位（元、$）')])
  expect(sumUp('¥5', '3元', 4).notes).toEqual([])
})

it('reads running sums over thousands of rows quickly', () => {
  // Read one by one, these ranges would cover about 200 million cells; they share their top row,
  // so they can be merged.
  const rows = Array.from({ length: 20_000 }, (_, index) => ['¥1.50', { formula: `SUM(A$1:A${index + 1})` }])
  const { workbook } = prepareWorkbook({ title: '账', sheets: [{ name: '账', rows }] })
  expect(workbook.sheets[0]!.rows.at(-1)!.cells[0]).toMatchObject({ value: 1.5 })
}, 20_000)

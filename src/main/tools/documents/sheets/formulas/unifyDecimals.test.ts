/*
 * Checks the number formats, results and notes that small sheets end up with after the whole
 * preparation. Each case passes raw rows through `prepareWorkbook` and compares the reduced cells,
 * so a change in one formatting step can break cases aimed at another.
 */
import { expect, it } from 'vitest'
import { prepareWorkbook } from '../prepareWorkbook'

const sum = (range: string, more = {}) => ({ formula: `SUM(${range})`, ...more })

/** Returns the formats and results of a sheet's cells, and the notes for the model. */
function show(rows: unknown[][]) {
  const { workbook, notes } = prepareWorkbook({ title: '账', sheets: [{ name: '账', rows }] })
  // A formula cell is represented by its result, any other cell by its value.
  const cells = workbook.sheets[0]!.rows.map((row) =>
    row.cells.map(({ value, result, numberFormat }) => [result ?? value, numberFormat]),
  )
  return { cells, notes }
}

it('shows amounts that are added up with two decimals, unless all are whole numbers', () => {
  // The subtraction joins columns A, C and D, so the one decimal of 892.5 gives all three two
  // decimals. B is only multiplied and keeps its own three.
  const wages = show([[8500, 0.105, { formula: 'A1*B1' }, { formula: 'A1-C1' }]])
  expect(wages.cells[0]).toEqual([
    [8500, '#,##0.00'],
    [0.105, '0.000'],
    [892.5, '#,##0.00'],
    [7607.5, '#,##0.00'],
  ])
  const prices = show([['¥199'], ['¥59.50'], [{ formula: 'A1+A2' }]])
  expect(prices.cells.at(-1)).toEqual([[258.5, '¥#,##0.00']])
  expect(show([['¥199'], ['¥59'], [sum('A1:A2')]]).cells.at(-1)).toEqual([[258, '¥#,##0']])
})

it('formats results like the amounts that they are calculated from, and shares of a total as percentages', () => {
  // Dividing by the constant 12 keeps the amount's format. A3 sums A1:A2, so A1/A3 is a share, and
  // the total counts as a share of itself.
  const { cells } = show([
    [1200],
    [2400.5],
    [sum('A1:A2'), { formula: 'A3/12' }, { formula: 'A1/A3' }, { formula: 'A3/A$3' }],
  ])
  expect(cells.at(-1)!.map(([, format]) => format)).toEqual(['#,##0.00', '#,##0.00', '0.00%', '0.00%'])
})

it('shows other quotients as plain numbers, whatever their column is called', () => {
  // B2 isn't a total containing A2, so A2/B2 is no share.
  const { cells } = show([
    ['股价', '每股收益', '市盈率', '占比'],
    [45.9, 3, { formula: 'A2/B2' }, { formula: 'A2/SUM(A2:A3)' }],
    [81, 5, { formula: 'A3/A2' }, { formula: 'A3/SUM(A2:A3)', numberFormat: '0%' }],
  ])
  expect(cells.slice(1).map((row) => row.slice(2).map(([, format]) => format))).toEqual([
    ['0.00', '0.00%'],
    ['0.00', '0%'],
  ])
})

it('formats a sum with conditions like the amounts, not like the rates that select them', () => {
  // With two arguments, SUMIF has only its condition range to take a format from.
  const { cells } = show([
    ['13%', 216.22, { formula: 'SUMIF(A1:A2,A1,B1:B2)' }],
    ['6%', 27.38, { formula: 'SUMIFS(B1:B2,A1:A2,A2)' }],
    ['合计', sum('B1:B2'), { formula: 'SUMIF(B1:B2,">100")' }],
  ])
  expect(cells.map((row) => row[2])).toEqual([
    [216.22, '#,##0.00'],
    [27.38, '#,##0.00'],
    [216.22, '#,##0.00'],
  ])
})

it('adds decimals to a requested format that would hide them, and reports it', () => {
  const numberFormat = '¥#,##0'
  // 99.5 changes both ¥ cells with one note; a plain 0 isn't treated as an amount.
  const { cells, notes } = show([
    [{ value: 99.5, numberFormat }],
    [{ value: 1, numberFormat }],
    [{ value: 0.5, numberFormat: '0' }],
  ])
  expect(cells.map(([cell]) => cell![1])).toEqual(['¥#,##0.00', '¥#,##0.00', '0'])
  expect(notes).toEqual([expect.stringContaining('格式 ¥#,##0 会少显示')])
})

it('makes a total equal to the sum of the amounts shown above it', () => {
  // Each product is 3.335, shown as 3.34. Unrounded, the total would be 10.005 instead of 10.02.
  const row = (number: number) => [33.35, 0.1, { formula: `ROUND(A${number},2)*B${number}` }]
  const { cells, notes } = show([row(1), row(2), row(3), ['合计', '', sum('C1:C3')]])
  expect(cells.map((one) => one[2]![0])).toEqual([3.34, 3.34, 3.34, 10.02])
  expect(notes).toEqual([expect.stringContaining('C1:C3 的公式已加上 ROUND(…,2)')])
})

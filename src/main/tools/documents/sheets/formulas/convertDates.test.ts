/*
 * Checks through `prepareWorkbook` when dates written as texts become serial numbers and when they
 * have to stay texts.
 */
import { expect, it } from 'vitest'
import { prepareWorkbook } from '../prepareWorkbook'

/**
 * The formulas land in row 4, below the header and two rows of data, and each cell is shown as its
 * value or calculated result with its format.
 */
const show = (...formulas: string[]) => {
  const rows = [
    ['2026-01-31', 100, '2026/3/1'],
    ['2026-02-01', 20, ''],
    formulas.map((formula) => ({ formula })),
  ]
  const sheets = [{ name: '账', headers: ['日期', '金额', '到期'], rows }]
  const { workbook } = prepareWorkbook({ title: '账', sheets })
  return workbook.sheets[0]!.rows.map(({ cells }) =>
    cells.map(({ value, result, numberFormat }) => [value ?? result, numberFormat]),
  )
}

it('writes dates that formulas can compare and count on', () => {
  const [first, , last] = show(
    'SUMIFS(B2:B3,A2:A3,">="&DATE(2026,2,1))',
    'EDATE(A2,1)',
    'C2+30',
    'C2-A2',
    'IF(A2="","",MAX(A2:A3))',
    'MAXIFS(A2:A3,B2:B3,100)',
    'SUMPRODUCT((TEXT(A2:A3,"yyyy-mm")="2026-01")*B2:B3)',
  )
  // The second date keeps its look without leading zeros.
  expect([first![0], first![2]]).toEqual([
    [46_053, 'yyyy-mm-dd'],
    [46_082, 'yyyy/m/d'],
  ])
  // One month after January 31 is February 28, 46081. The difference of two dates, 46082 - 46053 =
  // 29, is a plain number without a date format.
  expect(last).toEqual([
    [20, undefined],
    [46_081, 'yyyy-mm-dd'],
    [46_112, 'yyyy/m/d'],
    [29, undefined],
    [46_054, 'yyyy-mm-dd'],
    [46_053, 'yyyy-mm-dd'],
    [100, undefined],
  ])
})

// In turn: a text function, joining with "&", a quoted date as the criterion, and a wildcard
// pattern.
it.each(['LEFT(A2,7)', '"截至"&A2', 'COUNTIF(A2:A3,"2026-01-31")', 'SUMIFS(B2:B3,A2:A3,D1&"*")'])(
  'keeps dates as texts for %s',
  (formula) => {
    expect(show(formula)[0]![0]).toEqual(['2026-01-31', undefined])
  },
)

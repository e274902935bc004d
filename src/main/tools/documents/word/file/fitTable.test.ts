/*
 * Checks how fitTable chooses the text size, the page orientation and the number of parts, using
 * tables of a single row in the report format. The cases go from a table that fits at full size to
 * one that has to be split.
 */
import { expect, it } from 'vitest'
import { toBlocks, type TableBlock } from '../structure/toBlocks'
import { wordFormat } from '../wordFormat'
import { fitTable } from './fitTable'

const fit = (headers: string[], row: string[]) => {
  const [table] = toBlocks([{ type: 'table', headers, rows: [row] }])
  return fitTable(table as TableBlock, wordFormat('report'))
}
const repeat = (count: number, text: string) => Array.from({ length: count }, () => text)

it.each([
  [3, '2025-03-18', { size: 24, isLandscape: false, parts: 1 }],
  [8, '12,345.67', { size: 18, isLandscape: false, parts: 1 }],
  [12, '12,345.67', { size: 18, isLandscape: true, parts: 1 }],
  [30, '1,234,567.89', { size: 18, isLandscape: true, parts: 4 }],
])('fits %i columns of %s', (columns, text, expected) => {
  const { parts, ...looks } = fit(repeat(columns, '金额'), repeat(columns, text))
  expect({ ...looks, parts: parts.length }).toEqual(expected)
  // The first column occurs in each part but counts once in the set, so 30 means that no column of
  // the split table is lost.
  expect(new Set(parts.flatMap((part) => part.columns)).size).toBe(columns)
  for (const part of parts) expect(part.columns[0]).toBe(0) // the first column identifies the rows, so each part repeats it
})

it('keeps dates on one line and gives the remaining width to long texts', () => {
  const [{ widths } = { widths: [] as number[] }] = fit(
    ['时间', '说明'],
    ['2025-03-18', '很长的说明。'.repeat(20)],
  ).parts
  // Ten half-width characters at size 24 take 10 * 0.5 * 240 = 1200 twentieths of a point.
  expect(widths[0]).toBeGreaterThan(10 * 0.5 * 240)
  expect(widths[1]).toBeGreaterThan(4 * widths[0]!)
})

import { expect, it } from 'vitest'
import type { OpenCell } from '../../../base/documents/readWorkbook'
import { recalculate } from './recalculate'

const changed = { sheet: '账', range: { left: 1, right: 1, top: 1, bottom: 1 } }

it('recalculates thousands of balances that each depend on the one before', () => {
  const cells = Array.from({ length: 8000 }, (_, index): OpenCell[] => {
    const row = index + 1
    const formula = index > 0 ? `B${index}+A${row}` : 'A1'
    return [
      { row, column: 1, letters: 'A', value: 2, text: '2' },
      { row, column: 2, letters: 'B', value: 0, text: '0', formula },
    ]
  })
  const results = recalculate([{ name: '账', cells: cells.flat(), isHidden: false, comments: [] }], changed)
  expect(results.get('账')?.get('B8000')).toBe(16_000)
}, 5000)

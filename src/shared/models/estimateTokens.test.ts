import { expect, it } from 'vitest'
import { estimateTokens } from './estimateTokens'

/** The numbers of tokens that two widely used tokenizers return, on average. */
it.each([
  ['中文说明，逐条写清楚。', 10],
  ['The model reads each file once and then writes a short summary of it.', 15],
  ['export const sum = (numbers: number[]) => numbers.reduce((a, b) => a + b, 0)\n', 25],
  ['2026-12-29,1482.50,SKU-20417\n'.repeat(10), 170],
  ['-rw-r--r-- 1 root root  2841 Dec 29 01:02 estimateTokens.ts\n'.repeat(10), 250],
  [JSON.stringify({ success: true, path: '/srv/shop/a.ts', content: '{\n  "port": 4123\n}' }), 27],
])('estimates %j', (text, tokens) => {
  expect(estimateTokens(text) / tokens).toBeGreaterThan(0.9)
  expect(estimateTokens(text) / tokens).toBeLessThan(1.25)
})

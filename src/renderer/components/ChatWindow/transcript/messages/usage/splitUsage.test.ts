/*
 * Covers reported cache counts, a reported hit rate without counts, and an input of 0, which must
 * give a rate of 0 instead of dividing by zero.
 */
import { expect, test } from 'vitest'
import { splitUsage } from './splitUsage'

test.each([
  [
    { prompt: 5000, completion: 700, total: 5700, cacheRead: 4000, cacheCreation: 500, reasoning: 200 },
    { hits: 4000, misses: 500, hitRate: 80, reply: 500, bar: { hit: 80, write: 10, miss: 10 } },
  ],
  [
    { prompt: 1000, completion: 0, total: 1000, cacheHitRate: 0.5 },
    { hits: 500, misses: 500, hitRate: 50, bar: { hit: 50, write: 0, miss: 50 } },
  ],
  [
    { prompt: 0, completion: 0, total: 0, cacheRead: 9 },
    { hitRate: 0, misses: 0 },
  ],
])('splits the usage %o into categories', (usage, expected) => {
  // Fields that a case doesn't list aren't compared.
  expect(splitUsage(usage)).toMatchObject(expected)
})

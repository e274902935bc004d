/*
 * Tests the cost calculation, including unknown models and unusable counts, and the token meter
 * with real files in a temporary folder. The clock is set by hand to move the meter past midnight.
 */
import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it, vi } from 'vitest'
import { calculateCost } from './costCalculator'
import { TokenMeter } from './tokenMeter'

// `__proto__` must cost the same as any unknown model, not find an inherited property in a price
// table. NaN and -5 count as 0 tokens.
it.each([
  ['gpt-4o', 1000, 2000, 0.035],
  ['deepseek-reasoner', 12_345, 678, 0.0083],
  ['an unknown model', 1_000_000, 0, 0.15],
  ['__proto__', 1_000_000, 0, 0.15],
  ['gpt-4o', NaN, -5, 0],
])('calculates the cost of %s', (model, prompt, completion, cost) => {
  expect(calculateCost(model, prompt, completion)).toEqual({ cost, currency: 'USD' })
})

it('counts by user and day, also after a restart', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quorvel-usage-'))
  const entry = { modelId: 'm', promptTokens: 10, completionTokens: 5, cacheReadTokens: 3, userId: 'lin' }
  // Fakes only `Date`, one minute before midnight; file access still needs the real timers.
  vi.useFakeTimers({ now: new Date(2025, 0, 1, 23, 59), toFake: ['Date'] })
  const meter = new TokenMeter(folder)
  // Both calls start before the file is read, so they must share one state. Infinity counts as 0,
  // which makes the total 15 + 5 = 20.
  await Promise.all([
    meter.record(entry),
    meter.record({ ...entry, userId: '__proto__', promptTokens: Infinity, cacheReadTokens: undefined }),
  ])
  expect(await meter.today()).toMatchObject({
    promptTokens: 10,
    completionTokens: 10,
    cacheRead: 3,
    totalTokens: 20,
  })

  vi.setSystemTime(new Date(2025, 0, 2, 0, 1))
  // A new meter has nothing in memory, so the earlier counts must come from the file.
  const later = new TokenMeter(folder)
  await later.record(entry)
  expect(await later.today('lin')).toMatchObject({ totalTokens: 15, requests: 1 })
  expect(await later.total('lin')).toMatchObject({ totalTokens: 30, requests: 2, cacheRead: 6 })
  expect(await later.total('__proto__')).toMatchObject({ totalTokens: 5, requests: 1 })
  expect(await later.today('nobody')).toMatchObject({ totalTokens: 0 })
  expect(JSON.parse(await readFile(join(folder, 'billing-usage.json'), 'utf8')).records).toHaveLength(3)
  await later.forget('lin')
  expect(await readFile(join(folder, 'billing-usage.json'), 'utf8')).not.toContain('lin')
  vi.useRealTimers()
  await rm(folder, { recursive: true })
})

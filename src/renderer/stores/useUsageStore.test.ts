import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  storage = createTestStorage()
  openTestWindow()
})

it('the usage tally takes what it can read and keeps the last 2000 records', async () => {
  const records = Array.from({ length: 2000 }, (_, ts) => ({ ts, tokens: 1 }))
  storage.plain.set('quorvel.usage.v1', JSON.stringify({ totalTokens: 'many', balanceTokens: 50, records }))
  const { useUsageStore } = await import('./useUsageStore')
  useUsageStore.getState().recordRequest(80)
  const kept = JSON.parse(storage.plain.get('quorvel.usage.v1') ?? '') as { records: unknown[] }
  expect(kept).toMatchObject({ totalTokens: 80, totalRequests: 1, balanceTokens: 0 })
  expect([kept.records.length, kept.records[0]]).toEqual([2000, { ts: 1, tokens: 1 }])
})

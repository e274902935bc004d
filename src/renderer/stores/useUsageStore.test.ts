/*
 * Tests how the usage tally is read, limited, shared between windows and separated by user. The
 * store reads storage and registers its listeners when it is imported, so the modules are reset
 * before each test, and each test imports the store itself after preparing what it needs.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../storage/testStorage'

let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  vi.resetModules()
  storage = createTestStorage()
  openTestWindow()
})

it('ignores unreadable values and keeps the last 2000 records', async () => {
  const records = Array.from({ length: 2000 }, (_, ts) => ({ ts, tokens: 1 }))
  // The text in totalTokens is skipped, so that count starts at 0 and ends at 80. The balance of
  // 50 is read, and a request for 80 takes it to 0, not to -30.
  storage.plain.set('quorvel.usage.v1', JSON.stringify({ totalTokens: 'many', balanceTokens: 50, records }))
  const { useUsageStore } = await import('./useUsageStore')
  useUsageStore.getState().recordRequest(80)
  const kept = JSON.parse(storage.plain.get('quorvel.usage.v1:anonymous') ?? '') as { records: unknown[] }
  expect(kept).toMatchObject({ totalTokens: 80, totalRequests: 1, balanceTokens: 0 })
  // The new record is number 2001, so the oldest one, with ts 0, is dropped.
  expect([kept.records.length, kept.records[0]]).toEqual([2000, { ts: 1, tokens: 1 }])
})

it('continues from the counts of another window', async () => {
  const page = new EventTarget()
  // This has to be in place before the import, which registers the storage listener only if
  // addEventListener exists.
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page))
  const { useUsageStore } = await import('./useUsageStore')
  storage.plain.set('quorvel.usage.v1:anonymous', JSON.stringify({ totalRequests: 3 }))
  // Writing to the test storage sends no event, so it is sent by hand with the key that the store
  // compares.
  page.dispatchEvent(Object.assign(new Event('storage'), { key: 'quorvel.usage.v1:anonymous' }))
  useUsageStore.getState().recordRequest(1)
  expect(useUsageStore.getState().totalRequests).toBe(4)
})

it('counts each user alone', async () => {
  const { useUsageStore } = await import('./useUsageStore')
  const { storeSession } = await import('../services/session/userSession')
  // Signs in as the given user, which makes the store read that user's tally.
  const requestsOf = (id: string) => {
    storeSession('token', { id, nickname: id, avatar: '', loginMethod: 'password', username: id })
    return useUsageStore.getState().totalRequests
  }
  requestsOf('ann')
  useUsageStore.getState().recordRequest(1)
  // The calls run from left to right: bob starts at 0, then ann gets back the 1 that was saved for
  // her.
  expect([requestsOf('bob'), requestsOf('ann')]).toEqual([0, 1])
})

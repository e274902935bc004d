import { create } from 'zustand'

const STORAGE_KEY = 'quorvel.usage.v1'
const MAX_RECORDS = 2000

interface UsageTally {
  totalTokens: number
  totalRequests: number
  balanceTokens: number
  records: { ts: number; tokens: number }[]
}

interface UsageStore extends UsageTally {
  recordRequest(tokens: number): void
  resetUsage(): void
}

const emptyTally: UsageTally = { totalTokens: 0, totalRequests: 0, balanceTokens: 100_000, records: [] }

/** Counts the tokens that this page's messages have used. */
export const useUsageStore = create<UsageStore>()((set) => {
  const keep = (change: (tally: UsageTally) => UsageTally) =>
    set((tally) => {
      const next = change(tally)
      save(next)
      return next
    })
  return {
    ...readTally(),
    recordRequest: (tokens) => keep((tally) => withRequest(tally, tokens, Date.now())),
    resetUsage: () => keep(() => emptyTally),
  }
})

/** Follows the counts of other windows. */
if (typeof addEventListener === 'function')
  addEventListener('storage', ({ key }) => {
    if (key === STORAGE_KEY) useUsageStore.setState(readTally())
  })

function withRequest(tally: UsageTally, tokens: number, ts: number): UsageTally {
  return {
    totalTokens: tally.totalTokens + tokens,
    totalRequests: tally.totalRequests + 1,
    balanceTokens: Math.max(0, tally.balanceTokens - tokens),
    records: [...tally.records, { ts, tokens }].slice(-MAX_RECORDS),
  }
}

function readTally(): UsageTally {
  const tally = { ...emptyTally }
  try {
    const stored = JSON.parse(localStorage.getItem(STORAGE_KEY) ?? '{}') as Partial<UsageTally>
    for (const field of ['totalTokens', 'totalRequests', 'balanceTokens'] as const) {
      if (typeof stored[field] === 'number') tally[field] = stored[field]
    }
    if (Array.isArray(stored.records)) tally.records = stored.records
  } catch {
    // unreadable: start a new tally
  }
  return tally
}

function save(tally: UsageTally): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify(tally))
  } catch {
    // storage is full: the tally is kept until the page is reloaded
  }
}

import { create } from 'zustand'
import { currentUserKey } from '../services/session/currentUserKey'
import { onProtectedChange } from '../storage/protectedStorage'

/** The key of earlier versions, which counted all users together. The first user takes over that tally. */
const SHARED_KEY = 'quorvel.usage.v1'
const storageKey = () => `${SHARED_KEY}:${currentUserKey()}`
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

/** Counts the tokens that the signed-in user's messages have used in this browser. */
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

/** Adds the tasks whose tokens the main process has recorded. */
export const followTaskUsage = () =>
  window.hostApi?.billing.onRecorded(({ userId, totalTokens }) => {
    if (userId === currentUserKey()) useUsageStore.getState().recordRequest(totalTokens)
  })

/** Follows the counts of other windows. */
if (typeof addEventListener === 'function')
  addEventListener('storage', ({ key }) => {
    if (key === storageKey()) useUsageStore.setState(readTally())
  })

/** Reads the tally of a user who signs in. */
onProtectedChange((key) => {
  if (key === 'auth_session') useUsageStore.setState(readTally())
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
    const text = localStorage.getItem(storageKey()) ?? localStorage.getItem(SHARED_KEY)
    const stored = JSON.parse(text ?? '{}') as Partial<UsageTally>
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
    localStorage.setItem(storageKey(), JSON.stringify(tally))
    localStorage.removeItem(SHARED_KEY)
  } catch {
    // storage is full: the tally is kept until the page is reloaded
  }
}

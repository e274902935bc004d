/*
 * Reads the balance, transactions, grants and packs in one go and gives them to a component with a
 * loading state. Each successful reading replaces the whole record, so the lists always belong to
 * the limit stored with them. Refreshing and loading more both repeat the full reading and differ
 * only in the limit they pass.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import {
  fetchBalance,
  fetchCreditPacks,
  fetchGrants,
  fetchTransactions,
  getCachedBalance,
  type CreditGrant,
  type CreditPack,
  type CreditTransaction,
} from '../../services/creditsClient'

const ROWS_AT_ONCE = 50
export const MAX_ROWS = 200

interface CreditRecords {
  transactions: CreditTransaction[]
  /** The number of transactions that were requested. */
  limit: number
  grants: CreditGrant[]
  refreshedAt: number
  packs: CreditPack[]
}

export type Credits = ReturnType<typeof useCredits>

/** The user's credit records from the cloud service. After a failed request, the last ones stay. */
export function useCredits() {
  const [records, setRecords] = useState<CreditRecords>()
  const [state, setState] = useState<'loading' | 'loaded' | 'failed'>('loading')
  const take = (reading: Promise<CreditRecords>) =>
    reading.then(
      (read) => {
        setRecords(read)
        setState('loaded')
      },
      () => setState('failed'),
    )
  const begin = useEffectEvent(() => take(readRecords(ROWS_AT_ONCE)))
  useEffect(() => void begin(), [])

  const { transactions = [], limit = ROWS_AT_ONCE, grants = [], packs = [], refreshedAt } = records ?? {}
  const load = (wanted: number) => {
    setState('loading')
    void take(readRecords(wanted))
  }
  return {
    /** Whether the records have been read. Until then, an empty list means nothing. */
    hasRead: records !== undefined,
    transactions,
    grants,
    packs,
    refreshedAt: refreshedAt ?? getCachedBalance()?.at,
    state,
    hasMore: transactions.length >= limit && limit < MAX_ROWS,
    hasLoadedMore: limit > ROWS_AT_ONCE,
    // Uses the limit of the records on show, so rows that were loaded additionally stay. A failed
    // `loadMore` doesn't raise it.
    refresh: () => load(limit),
    // The limit goes from 50 to 100, 150 and 200, and stays there.
    loadMore: () => load(Math.min(limit + ROWS_AT_ONCE, MAX_ROWS)),
  }
}

async function readRecords(limit: number): Promise<CreditRecords> {
  // Without packs the rest is still usable, so their failure gives an empty list. If one of the
  // others fails, the whole reading does.
  const [{ refreshedAt = Date.now() }, { transactions }, { grants }, packs] = await Promise.all([
    fetchBalance(),
    fetchTransactions(limit),
    fetchGrants(),
    fetchCreditPacks().catch(() => []),
  ])
  return { transactions, limit, grants, refreshedAt, packs }
}

import { useSyncExternalStore } from 'react'
import { getCachedBalance, onBalanceChanged } from './creditsClient'

/** Returns the last known credit balance. */
export const useBalance = (): number | undefined =>
  useSyncExternalStore(onBalanceChanged, () => getCachedBalance()?.balance)

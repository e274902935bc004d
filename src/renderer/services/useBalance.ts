import { useSyncExternalStore } from 'react'
import { getCachedBalance, onBalanceChanged } from './creditsClient'

/** The user's credits as they were told last. */
export const useBalance = (): number | undefined =>
  useSyncExternalStore(onBalanceChanged, () => getCachedBalance()?.balance)

import { useEffect, useState, useSyncExternalStore } from 'react'
import { automationScheduler } from '../../stores/automations/automationScheduler'

const CLOCK_MS = 15_000
const { subscribe, getAutomations, getLogs } = automationScheduler

export const useAutomations = () => useSyncExternalStore(subscribe, getAutomations)
export const useAutomationLogs = () => useSyncExternalStore(subscribe, getLogs)

/** The time against which the next runs are told. */
export function useClock(): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), CLOCK_MS)
    return () => clearInterval(timer)
  }, [])
  return now
}

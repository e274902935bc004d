import { useSyncExternalStore } from 'react'
import { automationScheduler } from '../../stores/automations/automationScheduler'
import { useNow } from '../controls/times/useNow'

const CLOCK_MS = 15_000
const { subscribe, getAutomations, getLogs } = automationScheduler

export const useAutomations = () => useSyncExternalStore(subscribe, getAutomations)
export const useAutomationLogs = () => useSyncExternalStore(subscribe, getLogs)

/** Returns the current time for descriptions of the next runs. */
export const useClock = () => useNow(CLOCK_MS)

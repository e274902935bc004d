/*
 * Keeps the chat switches as text in the settings, so that components follow each change.
 */
import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'

/** How questions are answered, until it is switched again. */
export type ChatSwitch = 'deepThink' | 'search' | 'stepByStep'

/**
 * Only the exact text "true" means on; a setting without a value is off.
 */
export const isSwitchedOn = (name: ChatSwitch): boolean => getSetting(name) === 'true'

export function useSwitch(name: ChatSwitch): [isOn: boolean, toggle: () => void] {
  const isOn = useSyncExternalStore(subscribeSettings, () => isSwitchedOn(name))
  return [isOn, () => setSetting(name, String(!isOn))]
}

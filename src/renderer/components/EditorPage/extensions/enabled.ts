import { useSyncExternalStore } from 'react'
import { parseList } from '../../../../shared/record'
import type { Unsubscribe } from '../../../../shared/result'
import { changeSetting, getSetting, subscribeSettings } from '../../../storage/settingsDb'

const SETTING = 'extensions-enabled'

/**
 * Compares ids without regard to case: the gallery and
 * the package may write "<publisher>.<name>" differently.
 */
export const isSameId = (one: string, other: string): boolean => one.toLowerCase() === other.toLowerCase()

const idsIn = (text: string | null) => parseList(text).filter((id) => typeof id === 'string')

export const isExtensionEnabled = (id: string): boolean =>
  idsIn(getSetting(SETTING)).some((enabled) => isSameId(enabled, id))

export const useIsEnabled = (id: string): boolean =>
  useSyncExternalStore(subscribeSettings, () => isExtensionEnabled(id))

/** Calls the listener when an extension is enabled or disabled, in any window. */
export function onEnabledChange(listener: () => void): Unsubscribe {
  let last = getSetting(SETTING)
  return subscribeSettings(() => {
    const present = getSetting(SETTING)
    if (present !== last) listener()
    last = present
  })
}

export const setExtensionEnabled = (id: string, isEnabled: boolean): Promise<void> =>
  changeSetting(SETTING, (stored) => {
    const others = idsIn(stored).filter((enabled) => !isSameId(enabled, id))
    return JSON.stringify(isEnabled ? [...others, id] : others)
  })

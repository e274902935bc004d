import { useSyncExternalStore } from 'react'
import type { Unsubscribe } from '../../../../shared/result'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'
import { saveSilently, saveTab } from './saveTab'
import { tabById, useTabs } from './useTabs'

const SETTING = 'editor.autoSave'

const isOn = () => getSetting(SETTING) !== '0'
export const useAutoSave = (): boolean => useSyncExternalStore(subscribeSettings, isOn)
export const toggleAutoSave = (): void => setSetting(SETTING, isOn() ? '0' : '1')

/** Saves what has a file whenever the user turns to something else: another tab, another window. */
export function saveWhenLeft(): Unsubscribe {
  const saveAll = () => void (isOn() && saveSilently())
  const events = ['blur', 'beforeunload']
  for (const event of events) window.addEventListener(event, saveAll)
  const stopWatching = useTabs.subscribe(({ activeTabId }, { activeTabId: left }) => {
    if (left && left !== activeTabId && tabById(left)?.isModified && isOn())
      void saveTab(left, { silent: true })
  })
  return () => {
    for (const event of events) window.removeEventListener(event, saveAll)
    stopWatching()
  }
}

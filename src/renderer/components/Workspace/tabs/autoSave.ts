/*
 * Keeps the setting for saving automatically, and saves modified tabs when the user leaves them
 * while it is on.
 */
import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'
import { saveSilently, saveTab } from './saveTab'
import { tabById, useTabs } from './useTabs'

const SETTING = 'editor.autoSave'

/**
 * Only a stored '0' turns it off, so it is on until the user has chosen.
 */
export const isAutoSaveOn = () => getSetting(SETTING) !== '0'
export const useAutoSave = (): boolean => useSyncExternalStore(subscribeSettings, isAutoSaveOn)
export const toggleAutoSave = (): void => setSetting(SETTING, isAutoSaveOn() ? '0' : '1')

/** Saves what has a file whenever the user turns to something else: another tab, another window. */
export function saveWhenLeft(): void {
  for (const event of ['blur', 'beforeunload'])
    window.addEventListener(event, () => void (isAutoSaveOn() && saveSilently()))
  // Nothing ends this subscription or the window listeners, so a second call would save twice.
  useTabs.subscribe(({ activeTabId }, { activeTabId: left }) => {
    // A tab that was left by being closed is no longer found by its id and is skipped.
    if (left && left !== activeTabId && tabById(left)?.isModified && isAutoSaveOn())
      void saveTab(left, { silent: true })
  })
}

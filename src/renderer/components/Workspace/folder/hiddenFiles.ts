import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'

const SETTING = 'explorerShowsHidden'

/** Whether the tree has what it otherwise leaves out: names that begin with a dot, packages, what builds make. */
export const areHiddenShown = (): boolean => getSetting(SETTING) === '1'
export const useHiddenShown = (): boolean => useSyncExternalStore(subscribeSettings, areHiddenShown)
export const setHiddenShown = (isShown: boolean): void => setSetting(SETTING, isShown ? '1' : '0')

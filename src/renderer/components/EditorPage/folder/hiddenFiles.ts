import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../../../storage/settingsDb'

const SETTING = 'explorerShowsHidden'

/** Returns whether the tree shows dotfiles, installed packages and build output. */
export const areHiddenShown = (): boolean => getSetting(SETTING) === '1'
export const useHiddenShown = (): boolean => useSyncExternalStore(subscribeSettings, areHiddenShown)
export const setHiddenShown = (isShown: boolean): void => setSetting(SETTING, isShown ? '1' : '0')

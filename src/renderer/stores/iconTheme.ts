/*
 * Keeps the icon style of the file tree in the settings and rerenders its users when they change.
 */
import { useSyncExternalStore } from 'react'
import { FILE_ICON_THEMES } from '../fileTypes/fileIcons'
import { getSetting, setSetting, subscribeSettings } from '../storage/settingsDb'

type IconTheme = (typeof FILE_ICON_THEMES)[number]['id']

/**
 * A missing or unknown id falls back to 'badge', so a style can be removed without migrating
 * stored settings.
 */
const getIconTheme = (): IconTheme =>
  FILE_ICON_THEMES.find(({ id }) => id === getSetting('iconTheme'))?.id ?? 'badge'

/** Returns the icon style of the file tree. */
export const useIconTheme = (): IconTheme => useSyncExternalStore(subscribeSettings, getIconTheme)

export const setIconTheme = (theme: IconTheme): void => setSetting('iconTheme', theme)

import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../storage/settingsDb'

export const UI_THEMES = [
  { id: 'dark', label: '深色' },
  { id: 'light', label: '浅色' },
  { id: 'high-contrast', label: '高对比度' },
] as const
export type UiTheme = (typeof UI_THEMES)[number]['id']

/** The interface size is set as the window's zoom level. */
export const UI_FONT_SCALES = [
  { id: 'small', label: '小', zoomLevel: -1 },
  { id: 'medium', label: '中', zoomLevel: 0 },
  { id: 'large', label: '大', zoomLevel: 1 },
] as const
type UiFontScale = (typeof UI_FONT_SCALES)[number]['id']

const themeOf = (id: string | null): UiTheme => UI_THEMES.find((theme) => theme.id === id)?.id ?? 'dark'
const scaleOf = (id: string | null) => UI_FONT_SCALES.find((scale) => scale.id === id) ?? UI_FONT_SCALES[1]

export const getUiTheme = (): UiTheme => themeOf(getSetting('uiTheme'))
export const getUiFontScale = (): UiFontScale => scaleOf(getSetting('uiFontScale')).id

/** Changes, stores and shows the theme. Returns the theme that is now in use. */
export function applyUiTheme(id: string): UiTheme {
  const theme = themeOf(id)
  setSetting('uiTheme', theme)
  showTheme()
  return theme
}

export function applyUiFontScale(id: string): UiFontScale {
  const scale = scaleOf(id)
  setSetting('uiFontScale', scale.id)
  zoom(scale.zoomLevel)
  return scale.id
}

/** Applies the stored theme and size at the start, and the theme also when another window changes it. */
export function followStoredAppearance(): void {
  showTheme()
  subscribeSettings(showTheme)
  zoom(scaleOf(getUiFontScale()).zoomLevel)
}

export const useUiTheme = (): UiTheme => useSyncExternalStore(subscribeSettings, getUiTheme)

function showTheme(): void {
  const theme = getUiTheme()
  const root = document.documentElement
  if (root.dataset.theme === theme) return
  root.dataset.theme = theme
  root.classList.toggle('dark', theme === 'dark')
  try {
    // The splash screen needs it before the settings are loaded.
    localStorage.setItem('quorvel_first_theme', theme)
  } catch {
    // the next splash screen is dark
  }
}

function zoom(level: number): void {
  window.hostApi?.window.setZoom(level).catch(() => {})
}

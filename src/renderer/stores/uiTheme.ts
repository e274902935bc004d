import { useSyncExternalStore } from 'react'
import { getSetting, setSetting, subscribeSettings } from '../storage/settingsDb'

export const UI_THEMES = [
  { id: 'dark', label: '深色' },
  { id: 'light', label: '浅色' },
  { id: 'high-contrast', label: '高对比度' },
] as const
export type UiTheme = (typeof UI_THEMES)[number]['id']

/** The interface's size is the zoom level of the whole window. */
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

/** The one switch of the theme: shows and stores it, and answers the theme that now holds. */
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

/** Shows what is stored, also when another window changes the theme. For the page's start, once settings are read. */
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
    localStorage.setItem('quorvel_first_theme', theme) // the splash comes before any setting is read
  } catch {
    // then the next start begins dark
  }
}

function zoom(level: number): void {
  window.hostApi?.window.setZoom(level).catch(() => {})
}

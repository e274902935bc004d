/*
 * Keeps the chosen code editor theme in the settings and turns it into a theme name for Monaco.
 * The choice 'auto' is resolved from the interface theme whenever getEditorTheme is called, while
 * the hook returns 'auto' itself.
 */
import { useSyncExternalStore } from 'react'
import { EDITOR_THEMES } from '../fileTypes/editorThemes'
import { getSetting, setSetting, subscribeSettings } from '../storage/settingsDb'
import { getUiTheme, type UiTheme } from './uiTheme'

const SETTING = 'editorCodeTheme'

/** In the order in which the settings list them. */
export const EDITOR_THEME_CHOICES = [{ id: 'auto', label: '跟随界面主题' }, ...EDITOR_THEMES] as const
type Choice = (typeof EDITOR_THEME_CHOICES)[number]['id']

/**
 * The Record type makes the compiler demand an entry for each new interface theme.
 */
const fitting: Record<UiTheme, string> = {
  dark: 'dark-interface',
  light: 'vs',
  'high-contrast': 'hc-black',
}

/**
 * A missing setting, or an id that is no longer offered, counts as 'auto'.
 */
const getChoice = (): Choice =>
  EDITOR_THEME_CHOICES.find(({ id }) => id === getSetting(SETTING))?.id ?? 'auto'

/** Returns Monaco's name of the theme for code editors. */
export function getEditorTheme(): string {
  const choice = getChoice()
  return choice === 'auto' ? fitting[getUiTheme()] : choice
}

export const chooseEditorTheme = (choice: Choice): void => setSetting(SETTING, choice)
export const useEditorThemeChoice = (): Choice => useSyncExternalStore(subscribeSettings, getChoice)

import cobalt from 'monaco-themes/themes/Cobalt.json'
import monokai from 'monaco-themes/themes/Monokai.json'
import solarizedDark from 'monaco-themes/themes/Solarized-dark.json'
import tomorrowNightBright from 'monaco-themes/themes/Tomorrow-Night-Bright.json'
import tomorrowNightEighties from 'monaco-themes/themes/Tomorrow-Night-Eighties.json'

/** The part of Monaco's API that defines themes. */
interface ThemeRegistry {
  editor: { defineTheme(name: string, theme: EditorTheme): void }
}

interface EditorTheme {
  base: 'vs' | 'vs-dark' | 'hc-black'
  inherit: boolean
  rules: { token: string; foreground?: string; background?: string; fontStyle?: string }[]
  colors: Record<string, string>
}

/** The editor's colour themes, in the order in which the settings list them. */
export const EDITOR_THEMES = [
  { id: 'vs-dark', label: '默认深色（VS Dark）' },
  { id: 'vs', label: '浅色（VS Light）' },
  { id: 'hc-black', label: '高对比黑（High Contrast）' },
  { id: 'Tomorrow-Night-Eighties', label: 'Tomorrow 夜色' },
  { id: 'Monokai', label: 'Monokai 经典' },
  { id: 'Solarized-dark', label: 'Solarized 暗色' },
  { id: 'Cobalt', label: 'Cobalt 钴蓝' },
  { id: 'Tomorrow-Night-Bright', label: 'Tomorrow 亮夜' },
] as const

/** The default theme for the dark interface. Its background matches the rest of the window. */
const darkInterface: EditorTheme = {
  ...(tomorrowNightEighties as EditorTheme),
  rules: tomorrowNightEighties.rules.map((rule) => (rule.token ? rule : { token: '', background: '0d0d0d' })),
  colors: {
    'editor.foreground': '#d4d4d8',
    'editor.background': '#0d0d0d',
    'editor.selectionBackground': '#6062f055',
    'editor.lineHighlightBackground': '#ffffff09',
    'editorLineNumber.foreground': '#52525b',
    'editorLineNumber.activeForeground': '#a1a1aa',
    'editorCursor.foreground': '#e4e4e7',
    'editorWhitespace.foreground': '#3f3f46',
    'editorIndentGuide.background1': '#ffffff12',
    'editorWidget.background': '#181818',
    'editorWidget.border': '#262626',
    'editorSuggestWidget.selectedBackground': '#6062f040',
    'menu.background': '#181818',
    'menu.border': '#262626',
    'menu.selectionBackground': '#ffffff14',
    'input.background': '#121212',
    focusBorder: '#6062f0',
    'list.focusBackground': '#6062f040',
    'peekView.border': '#6062f0',
    'peekViewTitle.background': '#181818',
    'peekViewEditor.background': '#121212',
    'peekViewEditorGutter.background': '#121212',
    'peekViewResult.background': '#181818',
    'peekViewResult.selectionBackground': '#6062f040',
    'scrollbar.shadow': '#00000000',
  },
}

/** Themes that Monaco doesn't include. */
const EDITOR_THEME_DEFINITIONS = Object.entries({
  'dark-interface': darkInterface,
  'Tomorrow-Night-Eighties': tomorrowNightEighties,
  Monokai: monokai,
  'Solarized-dark': solarizedDark,
  Cobalt: cobalt,
  'Tomorrow-Night-Bright': tomorrowNightBright,
}) as [string, EditorTheme][]

/** Defines the additional themes. Must be called before an editor is created; repeated calls are harmless. */
export function defineEditorThemes({ editor }: ThemeRegistry): void {
  for (const [name, theme] of EDITOR_THEME_DEFINITIONS) editor.defineTheme(name, theme)
}

import cobalt from 'monaco-themes/themes/Cobalt.json'
import monokai from 'monaco-themes/themes/Monokai.json'
import solarizedDark from 'monaco-themes/themes/Solarized-dark.json'
import tomorrowNightBright from 'monaco-themes/themes/Tomorrow-Night-Bright.json'
import tomorrowNightEighties from 'monaco-themes/themes/Tomorrow-Night-Eighties.json'

/** The part of the code editor that keeps its colours. */
interface ThemeRegistry {
  editor: { defineTheme(name: string, theme: EditorTheme): void }
}

interface EditorTheme {
  base: 'vs' | 'vs-dark' | 'hc-black'
  inherit: boolean
  rules: { token: string; foreground?: string; background?: string; fontStyle?: string }[]
  colors: Record<string, string>
}

/** In the order in which the user is offered them. */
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

/** Those that the editor doesn't bring itself. */
const EDITOR_THEME_DEFINITIONS = Object.entries({
  'Tomorrow-Night-Eighties': tomorrowNightEighties,
  Monokai: monokai,
  'Solarized-dark': solarizedDark,
  Cobalt: cobalt,
  'Tomorrow-Night-Bright': tomorrowNightBright,
}) as [string, EditorTheme][]

/** To be called before an editor is made, as often as one is. */
export function defineEditorThemes({ editor }: ThemeRegistry): void {
  for (const [name, theme] of EDITOR_THEME_DEFINITIONS) editor.defineTheme(name, theme)
}

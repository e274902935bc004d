import type { ITheme } from '@xterm/xterm'
import type { UiTheme } from '../../../stores/uiTheme'

/** The terminals have the same background as the editor. */
export const TERMINAL_COLOURS: Record<UiTheme, ITheme> = {
  dark: {
    background: '#0d0d0d',
    foreground: 'rgba(255, 255, 255, 0.9)',
    cursor: '#34d399',
    selectionBackground: 'rgba(99, 102, 241, 0.4)',
  },
  light: {
    background: '#f6f7f9',
    foreground: '#1f2328',
    cursor: '#15803d',
    cursorAccent: '#ffffff',
    selectionBackground: 'rgba(79, 70, 229, 0.25)',
  },
  'high-contrast': {
    background: '#000000',
    foreground: '#ffffff',
    cursor: '#ffd400',
    selectionBackground: 'rgba(255, 212, 0, 0.45)',
  },
}

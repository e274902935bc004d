import { flushSync } from 'react-dom'
import { activeEditor } from '../editor/editorActions'
import { showBottomTab, toggleBottom } from '../layout/useLayout'
import { screenOf, useTerminals } from '../terminals/terminals'

/** What is typed right after a command is meant for what the command shows, and never changes the text. */

export const showAndFocus = (show: () => void, field: string) => () => {
  flushSync(show)
  document.querySelector<HTMLElement>(field)?.focus()
}

/** Called from within the terminal, it hides it, and one is back in the text. */
export function toggleTerminal(): void {
  if (document.activeElement?.closest('.terminal-view')) {
    toggleBottom()
    return activeEditor()?.focus()
  }
  flushSync(() => showBottomTab('terminal'))
  screenOf(useTerminals.getState().activeId ?? '')?.focus()
}

/** The dialog takes its time to come. */
export const withDialog = (act: () => unknown) => async () => {
  const focused = document.activeElement as HTMLElement | null
  focused?.blur()
  await act()
  if (document.activeElement === document.body) focused?.focus()
}

import { flushSync } from 'react-dom'
import { activeEditor } from '../editor/editorActions'
import { folderPath } from '../folder/useFolder'
import { showBottomTab, toggleBottom } from '../layout/useLayout'
import { createTerminal, screenOf, useTerminals } from '../terminals/terminals'

/**
 * Returns a command that shows a view and focuses its field
 * before the next key press, so that the user can type at once.
 */
export const showAndFocus = (show: () => void, field: string) => () => {
  flushSync(show)
  document.querySelector<HTMLElement>(field)?.focus()
}

/** Shows and focuses the terminal. If the terminal has the focus, hides it and focuses the editor. */
export function toggleTerminal(): void {
  if (document.activeElement?.closest('.terminal-view')) {
    toggleBottom()
    return activeEditor()?.focus()
  }
  flushSync(() => showBottomTab('terminal'))
  const { activeId } = useTerminals.getState()
  if (activeId) screenOf(activeId)?.focus()
  else if (folderPath()) void createTerminal()
}

/**
 * Takes the focus from the editor while a dialog opens, so that keys pressed meanwhile don't change the text.
 */
export const withoutEditorFocus = (act: () => unknown) => async () => {
  const focused = document.activeElement as HTMLElement | null
  focused?.blur()
  await act()
  if (document.activeElement === document.body) focused?.focus()
}

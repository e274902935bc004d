import type { WorkspaceApi } from '../../../shared/hostApi/workspace'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { DesktopShell } from '../DesktopShell'

/**
 * Returns a function that opens a folder in a window with only the code editor. There is one such window, which is
 * reused for the next folder.
 */
export function editorWindowOpener(shell: DesktopShell): WorkspaceApi['openEditorWindow'] {
  const current = () => shell.windows().find(({ kind }) => kind === 'editor')
  let opening: Promise<unknown> = Promise.resolve()

  const show = async (path: string, name: string) => {
    const url = `/?${new URLSearchParams({ mode: 'editor', path, name })}`
    const window = current()
    if (!window) return open(shell, url)
    await window.goTo(url)
    await window.restore()
  }

  return async (path, name) => {
    const shown = opening.then(() => show(path, name))
    opening = shown.catch(() => {}) // reported to the caller
    await shown
    return { success: true }
  }
}

const open = (shell: DesktopShell, url: string): Promise<ShellWindow> =>
  shell.openWindow({ kind: 'editor', url, width: 1400, height: 900, minWidth: 800, minHeight: 500 })

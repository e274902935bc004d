import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { DesktopShell } from '../DesktopShell'

/** Opens folders in a window that holds the code editor alone. There is one, which goes on to the next folder. */
export function registerEditorWindow(bridge: Bridge, shell: DesktopShell): void {
  const current = () => shell.windows().find(({ kind }) => kind === 'editor')
  let opening: Promise<unknown> = Promise.resolve()

  const show = async (path: string, name: string) => {
    const url = `/?${new URLSearchParams({ mode: 'editor', path, name })}`
    const window = current()
    if (!window) return open(shell, url)
    await window.goTo(url)
    await window.restore()
  }

  bridge.handle('workspace', {
    async openEditorWindow(path, name) {
      const shown = opening.then(() => show(path, name))
      opening = shown.catch(() => {}) // whoever asked is told
      await shown
      return { success: true }
    },
  })
}

const open = (shell: DesktopShell, url: string): Promise<ShellWindow> =>
  shell.openWindow({ kind: 'editor', url, width: 1400, height: 900, minWidth: 800, minHeight: 500 })

import { fileURLToPath } from 'node:url'
import { BrowserWindows, type BrowserWindowsOptions } from './windows/browserWindows'
import type { DesktopShell } from './DesktopShell'
import { Dialogs } from './windows/dialogs'
import { loginItem } from './system/loginItem'
import { Menus } from './windows/menus'
import { openAddress, openPath, revealPath } from './system/openOutside'

/** Everything native, on the machine's own browser. */
export function createDesktopShell(options: BrowserWindowsOptions): DesktopShell {
  const { bridge } = options
  const windows = new BrowserWindows(options)
  const dialogs = new Dialogs(bridge, () => windows.focusedWindow())
  const menus = new Menus(bridge)
  const startCommand = [process.execPath, fileURLToPath(new URL('../../scripts/start.js', import.meta.url))]

  let isKeptAwake = false
  bridge.handle('desktop', { isKeptAwake: () => isKeptAwake })

  return {
    prepare: () => windows.prepare(),
    openWindow: (window) => windows.openWindow(window),
    windows: () => windows.windows(),
    mainWindow: () => windows.windows().find((window) => window.kind === 'main'),
    focusedWindow: () => windows.focusedWindow(),
    setMenu: (window, template) => menus.setMenu(window, template),
    chooseFile: dialogs.chooseFile,
    chooseFolder: dialogs.chooseFolder,
    chooseSavePath: dialogs.chooseSavePath,
    messageBox: dialogs.messageBox,
    openAddress,
    openPath,
    revealPath,
    async setProxy(rules) {
      const { applyProxy, parseProxyRules } = await import('./system/proxy')
      const server = parseProxyRules(rules)
      if (rules.trim() !== '' && !server) return false
      applyProxy(server)
      await windows.setProxy(server)
      return true
    },
    loginItem: loginItem([...startCommand, '--minimised']),
    keepAwake(on) {
      isKeptAwake = on
      windows.windows().at(0)?.send('desktop.onKeepAwake', on)
    },
    onAllClosed: (listener) => windows.onAllClosed(listener),
    close: () => windows.close(),
  }
}

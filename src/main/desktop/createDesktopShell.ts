import { BrowserWindows, type BrowserWindowsOptions } from './windows/browserWindows'
import type { DesktopShell } from './DesktopShell'
import { Dialogs } from './windows/dialogs'
import { loginItem } from './system/loginItem'
import { Menus } from './windows/menus'
import { statExisting, openAddress, openPath, revealPath, webAddress } from './system/openOutside'

/** Creates the desktop functions, based on an installed browser. */
export function createDesktopShell(options: BrowserWindowsOptions): DesktopShell {
  const { bridge } = options
  const windows = new BrowserWindows(options)
  const dialogs = new Dialogs(bridge, () => windows.focusedWindow())
  const menus = new Menus(bridge)

  let markShown = () => {}
  const pageShown = new Promise<void>((resolve) => (markShown = resolve))
  bridge.handle('desktop', {
    ...dialogs.operations,
    ...menus.operations,
    taskState: () => windows.taskState(),
    pageIsShown: () => markShown(),
    pathOfFile: async (id) => (await bridge.callingWindow()?.pathOfFile(id)) ?? null,
    previewAddressOf: (path, workFolder) => windows.offerPreview(path, workFolder),
  })

  return {
    pageShown,
    prepare: () => windows.prepare(),
    openWindow: (window) => windows.openWindow(window),
    windows: () => windows.windows(),
    mainWindow: () => windows.windows().find((window) => window.kind === 'main'),
    focusedWindow: () => windows.focusedWindow(),
    isInTab: () => windows.tab() !== undefined,
    setMenu: (window, template) => menus.setMenu(window, template),
    chooseFile: dialogs.chooseFile,
    chooseFolder: dialogs.chooseFolder,
    chooseSavePath: dialogs.chooseSavePath,
    messageBox: dialogs.messageBox,
    askForText: dialogs.askForText,
    openAddress: async (url) => {
      const tab = windows.tab()
      if (tab) tab.sendTask({ kind: 'open', address: webAddress(url) })
      else await openAddress(url)
    },
    openPath: async (path) => {
      const tab = windows.tab()
      if (!tab) return openPath(path)
      if ((await statExisting(path)).isDirectory()) throw new Error(`浏览器里不能打开文件夹：${path}`)
      tab.sendTask({ kind: 'open', address: windows.offerFile(path) })
    },
    revealPath: async (path) => {
      if (!windows.tab()) return revealPath(path)
      await statExisting(path)
      await dialogs.messageBox({ text: '浏览器里不能打开文件夹，它在这里', detail: path, buttons: ['好'] })
    },
    offerSite: (page, workFolder) => windows.offerSite(page, workFolder),
    async setProxy(rules) {
      const { applyProxy, parseProxyRules } = await import('./system/proxy')
      const server = parseProxyRules(rules)
      if (rules.trim() !== '' && !server) return false
      applyProxy(server)
      await windows.setProxy(server)
      return true
    },
    loginItem: loginItem(),
    setTaskRunning: (on) => windows.setTaskRunning(on),
    onLastHeldOpen: (listener) => windows.onLastHeldOpen(listener),
    onAllClosed: (listener) => windows.onAllClosed(listener),
    close: () => windows.close(),
  }
}

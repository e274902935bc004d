/*
 * Drives one hidden page per window on behalf of that window's calls. Opening an address closes
 * the window's current page, registers a new one at once, then sizes it and navigates. Later calls
 * look the page up by the calling window, so a page may be replaced or closed while an earlier
 * call is still waiting. Navigating and reloading therefore check again after waiting, and they
 * start a fresh page when the current one hangs.
 */
import type { PreviewSize } from '../../../../shared/hostApi/preview'
import { operationResult } from '../../../../shared/result'
import { withTimeout } from '../../../base/processes/withTimeout'
import type { Bridge } from '../../../bridge/bridge'
import type { ShellWindow } from '../../../bridge/ShellWindow'
import type { HiddenPages } from '../../browser/hiddenPages'
import { Preview, type PreviewShell, type ProjectServers, type Site } from './Preview'

const SLOW_NAVIGATION_MS = 1000

/** Registers the browser in a window's side panel: a hidden page whose picture is streamed. Each window has one. */
export function registerPreviewBrowser(
  bridge: Bridge,
  shell: PreviewShell,
  pages: HiddenPages,
  servers: ProjectServers,
): void {
  const open = new Map<ShellWindow, Preview>()
  // Outlives each `Preview`, so a page started again for a hanging one still finds its site's
  // root: with folder `/a`, the address `/a/sub/b.html` becomes `/sub/b.html` under the same
  // origin.
  const sites = new WeakMap<ShellWindow, Site>()
  /** Runs an action on the window's page. It is no error if the page is closed meanwhile. */
  const onPage = async <Answer>(action: (preview: Preview) => Promise<Answer>) => {
    const window = callingWindow(bridge)
    const preview = open.get(window)
    try {
      return preview && (await action(preview))
    } catch (error) {
      if (open.get(window) === preview) throw error
      return undefined
    }
  }
  // The entry goes before the first wait, so calls made during closing find no page.
  // `Preview.close` also unsubscribes the `onPageGone` listener, which would otherwise close the
  // window's next page.
  const close = async (window: ShellWindow) => {
    const preview = open.get(window)
    open.delete(window)
    await preview?.close()
  }

  const begin = (window: ShellWindow, address: string, size: PreviewSize, workFolder?: string) => {
    const closing = close(window)
    const preview = new Preview(bridge, { shell, pages, servers, sites }, window)
    open.set(window, preview) // register it before its browser has started, so that it can be closed
    preview.stopWatching = window.onPageGone(() => void close(window))
    return operationResult(async () => {
      await closing
      await preview.resize(size)
      await preview.navigate(address, workFolder)
    })
  }

  bridge.handle('previewBrowser', {
    open: async (address, size, workFolder) => begin(callingWindow(bridge), address, size, workFolder),
    async navigate(address, workFolder) {
      const window = callingWindow(bridge)
      const preview = open.get(window)
      if (!preview) return operationResult(() => undefined)
      const startAgain = () => begin(window, address, preview.size, workFolder)
      if (await preview.isUnresponsive()) return startAgain()
      const result = operationResult(() => preview.navigate(address, workFolder))
      // This only limits the wait, not the navigation: one that takes 5 seconds on a responsive
      // page is probed after 1 second, and `result` still delivers its outcome later.
      await withTimeout(result, SLOW_NAVIGATION_MS)
      // The previous page may have begun to hang only now, which blocks the navigation.
      const isBlocked = (await preview.isUnresponsive()) && !preview.hasLeftPreviousPage()
      // Both checks are needed: `open` replaces the preview, while a second `navigate` keeps it
      // and changes only its address. Starting again in either case would bring back an outdated
      // address.
      const isLatest = open.get(window) === preview && preview.address === address
      if (isBlocked && isLatest) return startAgain()
      return result
    },
    findServer: (folder) => servers.inFolder(folder),
    back: () => onPage((preview) => preview.move(-1)),
    forward: () => onPage((preview) => preview.move(1)),
    async reload() {
      const window = callingWindow(bridge)
      const preview = open.get(window)
      const hangs = await preview?.isUnresponsive()
      if (!preview || open.get(window) !== preview) return // another page was opened meanwhile
      if (hangs) await begin(window, preview.address, preview.size, preview.workFolder)
      else await preview.reload()
    },
    input: (input) => onPage((preview) => preview.input(input)),
    selectedText: async () => (await onPage((preview) => preview.selectedText())) ?? '',
    resize: (size) => onPage((preview) => preview.resize(size)),
    close: () => close(callingWindow(bridge)),
  })
}

function callingWindow(bridge: Bridge): ShellWindow {
  const window = bridge.callingWindow()
  if (!window) throw new Error('只能从窗口里调用')
  return window
}

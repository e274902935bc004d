/*
 * Opens the program's windows in an installed browser that is controlled over a pipe, with pages
 * from a local server. The first window starts the browser; later ones are opened through an
 * extension and recognised by a random mark in their address. Without a display, or if no page
 * appears, a window without a browser session is made instead, and the user gets its address. The
 * server matches a connecting page to its window by the window's key. Call prepare before opening
 * windows, since they need the server's port and the saved places.
 */
import { randomBytes } from 'node:crypto'
import { stat, statfs } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import type { TaskState } from '../../../shared/hostApi/desktop'
import type { HostFacts } from '../../../shared/hostApi/hostApi'
import type { Unsubscribe } from '../../../shared/result'
import { serverConfig } from '../../../shared/serverConfig'
import type { Bridge } from '../../bridge/bridge'
import { canWrite } from '../../base/files/fileEntry'
import { readJson, writeJson } from '../../base/files/jsonFile'
import { privateTempFolder } from '../../base/files/privateTempFolder'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import { isSameSecret } from '../../base/program/isSameSecret'
import { addCorsHeaders } from '../browser/addCorsHeaders'
import {
  browserArguments,
  browserEnvironment,
  browserFolder,
  findBrowser,
  hasDisplay,
} from '../browser/browser'
import { BrowserExtension } from '../browser/browserExtension'
import { BrowserPipe } from '../browser/browserPipe'
import type { ShellWindow, WindowKind } from '../../bridge/ShellWindow'
import type { WindowOptions } from '../DesktopShell'
import { openAddress } from '../system/openOutside'
import { PAGE_HOST, PageServer, socketServer } from '../browser/pageServer'
import { clearProfileLock } from '../browser/clearProfileLock'
import type { ProxyServer } from '../system/proxy'
import { PageWindow, type PageWindowHost, type WindowPlace } from './pageWindow'

export interface BrowserWindowsOptions {
  userDataFolder: string
  pageFolder: string
  bridgeScript: string
  bridge: Bridge
  appVersion: string
  /** Resolves once the service has started. Pages wait for it, because they need its address. */
  cloudService: () => Promise<{ isExternal: boolean }>
  /** Shows the address at which a browser can open the window, and why the program can't open it itself. */
  announceAddress: (address: string, reason: string) => void
}

const slowMs = 20_000
/** A display that no longer responds, as after a broken remote session, would keep the browser waiting forever. */
const longestOpeningMs = 60_000
/** A browser doesn't open a window if it can't create its profile. */
const smallestProfile = 20_000_000

/**
 * A folder with a Local State file that isn't empty counts as an existing profile. Otherwise the
 * disk needs more than 20 MB free, measured at the parent because the folder itself may not exist
 * yet. If the free space can't be read, the folder is accepted.
 */
async function hasProfileOrRoom(folder: string): Promise<boolean> {
  const settings = await stat(join(folder, 'Local State')).catch(() => undefined)
  if (settings?.size) return true
  const disk = await statfs(dirname(folder)).catch(() => undefined)
  return !disk || disk.bavail * disk.bsize > smallestProfile
}

const slowText =
  '浏览器还没有打开窗口。可以再等等，或者结束后用环境变量 QUORVEL_BROWSER 指定另一个浏览器。现在用的是：'

type Places = Partial<Record<WindowKind, WindowPlace>>

const isPlaces = (value: unknown): value is Places => typeof value === 'object' && value !== null

/**
 * Sets a browser that opened no window apart from other failures. Just this error makes openWindow
 * fall back to an announced address; others reach the caller.
 */
class NoWindowError extends Error {}

/** The program's windows: windows of an installed browser that is controlled over its debugging pipe. */
export class BrowserWindows {
  private readonly open = new Set<PageWindow>()
  /**
   * Windows by the browser's id for their page, which is how popups, frames and closed pages are
   * matched to them.
   */
  private readonly targets = new Map<string, PageWindow>()
  private readonly allClosed = new Set<() => void>()
  private readonly lastHeldOpen = new Set<() => void>()
  private isTaskRunning = false
  private readonly server: PageServer
  private readonly placesFile: string
  private places: Places = {}
  private browser: BrowserPipe | undefined
  /** The first window. Its page already loads before it has received its key. */
  private firstWindow: Promise<PageWindow> | undefined
  private extension: Promise<BrowserExtension> | undefined
  private focused: PageWindow | undefined
  /**
   * Shown together with an announced address. Replaced if a browser was started but opened no
   * window.
   */
  private noWindowReason = '没有显示器'

  constructor(private readonly options: BrowserWindowsOptions) {
    this.placesFile = join(options.userDataFolder, 'window-places.json')
    this.server = new PageServer({
      pageFolder: options.pageFolder,
      bridgeScript: options.bridgeScript,
      isKnownKey: (key) => this.windowWithKey(key) !== undefined,
      keyGiven: async () => this.firstWindow,
      onConnect: (key, socket, stream) => {
        const window = this.windowWithKey(key)
        window?.connect(socket, stream)
        return window !== undefined
      },
      facts: () => this.facts(),
    })
  }

  async prepare(): Promise<void> {
    const listening = this.server.listen(join(this.options.userDataFolder, 'page-port.json'))
    this.places = (await readJson(this.placesFile, isPlaces)) ?? {}
    await listening
  }

  /**
   * Uses the running browser if there is one, and otherwise starts it, provided there is a
   * display. If no window appears, the browser and the first window are forgotten, so the next
   * call tries to start a browser again.
   */
  async openWindow(options: WindowOptions): Promise<ShellWindow> {
    if (this.browser) return this.openAnotherWindow(this.browser, options)
    if (!hasDisplay()) return this.awaitBrowser(options)
    try {
      return await this.openFirst(options)
    } catch (error) {
      if (!(error instanceof NoWindowError)) throw error
      this.noWindowReason = error.message // the display may no longer exist, as in an old terminal session
      this.browser = undefined
      this.firstWindow = undefined
      return this.awaitBrowser(options)
    }
  }

  /**
   * Makes a window without a session, which is how tab() recognises it later. Its address names
   * the server's port, unlike those of windows in the controlled browser.
   */
  private async awaitBrowser(options: WindowOptions): Promise<ShellWindow> {
    const window = new PageWindow(this.host(`http://${PAGE_HOST}:${this.server.port}`), options)
    await window.load(options.url)
    return this.add(window)
  }

  private async openFirst(options: WindowOptions): Promise<ShellWindow> {
    const place = this.places[options.kind]
    // Stored before it is awaited, because the server may ask for it through keyGiven while the
    // window is still being opened.
    this.firstWindow = this.openBrowser(options, place ?? options)
    const window = await this.firstWindow
    if (place) await window.setPlace(placeToSet(place)).catch(() => {}) // a monitor may be missing
    await window.moveOntoScreen().catch(() => {}) // the window can still be used
    if (options.isMinimised) await window.setPlace({ windowState: 'minimized' })
    return window
  }

  /**
   * Starts the browser and attaches to its first page before loading the extension. The extension
   * isn't awaited here, so a slow one doesn't delay the first window; openAnotherWindow, setProxy
   * and setZoom wait for it when they need it.
   */
  private async openBrowser(options: WindowOptions, place: WindowPlace): Promise<PageWindow> {
    const program = findBrowser()
    if (!program) throw new Error('没有找到 Chrome、Edge 或 Chromium 浏览器，请先安装其中一个。')
    const { browser, targetId } = await this.startBrowser(program, place, `http://${PAGE_HOST}${options.url}`)
    void browser.ended.then(() => this.browserGone())
    const notifications = {
      origin: `http://${PAGE_HOST}`,
      permission: { name: 'notifications' },
      setting: 'granted' as const,
    }
    browser.send('Browser.setPermission', notifications).catch(() => {}) // then the page asks for the permission itself
    const window = await this.attachWindow(browser, targetId, options)
    const extensionFolder = browserFolder(program, join(this.options.userDataFolder, 'browser-extension'))
    this.extension = BrowserExtension.load(browser, extensionFolder)
    // Without a handler, a failed load would count as an unhandled rejection, which ends a Node
    // process by default.
    this.extension.catch(() => {}) // reported to the callers that need it
    return window
  }

  /**
   * Starts the browser. Tries again if a browser of a killed program, which is just ending, closes the new window
   * too.
   */
  private async startBrowser(program: string, place: WindowPlace, address: string) {
    const usual = join(this.options.userDataFolder, 'browser')
    // One timer covers all attempts, so the message appears once at most.
    const timer = setTimeout(() => console.error(`${slowText}${program}`), slowMs)
    try {
      // Makes up to three attempts. With 2 and 1 left it takes the usual folder if that is usable;
      // with 0 left it takes a private temporary one in any case. A browser that ends early leads
      // to the next attempt, while one that is still silent after 60 seconds is closed and ends
      // the attempts at once.
      for (let left = 2; ; left--) {
        // A browser can't use a folder that is read-only, and maybe not one that is damaged or on a full disk.
        const isUsable = left > 0 && canWrite(usual) && (await hasProfileOrRoom(usual))
        const profile = browserFolder(program, isUsable ? usual : privateTempFolder('browser'))
        await clearProfileLock(profile)
        const args = browserArguments(profile, this.server.port, place, address)
        const browser = BrowserPipe.start(program, args, browserEnvironment(place))
        // Stored right away, so that close() can also end a browser whose window hasn't appeared
        // yet.
        this.browser = browser
        void socketServer()
        // Listens before discovery is turned on, because the browser then reports the pages that
        // already exist, and the wanted one may be among them.
        const pageOpened = this.nextPage(browser, (url) => url === address)
        this.watchTargets(browser)
        const discovering = browser.send('Target.setDiscoverTargets', { discover: true })
        // Turns the failure of a browser that has ended into undefined, which the code below tells
        // apart from a timeout.
        const opened = Promise.all([pageOpened, discovering]).catch(() => undefined)
        const result = await withTimeout(opened, longestOpeningMs)
        if (result === TIMED_OUT) await browser.close()
        else if (result) return { browser, targetId: result[0] }
        if (result === TIMED_OUT || left === 0) throw new NoWindowError(`浏览器没有打开窗口：${program}`)
      }
    } finally {
      clearTimeout(timer)
    }
  }

  /**
   * Each new target goes through both checks: closePopup acts on those that one of the program's
   * windows opened, watchFrame on frames inside such a window.
   */
  private watchTargets(browser: BrowserPipe): void {
    browser.on('Target.targetDestroyed', ({ targetId }) => void this.targets.get(targetId)?.closedByBrowser())
    browser.on('Target.targetCreated', ({ targetInfo }) => {
      void this.closePopup(browser, targetInfo)
      void this.watchFrame(browser, targetInfo).catch(() => {}) // the frame may be gone
    })
  }

  /**
   * Has the extension open a blank page marked with 16 random hex digits, so that it can't be
   * confused with another page opened at the same time. The real address is loaded only after
   * attaching.
   */
  private async openAnotherWindow(browser: BrowserPipe, options: WindowOptions): Promise<ShellWindow> {
    const mark = `about:blank#${randomBytes(8).toString('hex')}`
    // Must come before the request to the extension, or the page could appear before anyone
    // listens.
    const pageOpened = this.nextPage(browser, (url) => url === mark)
    await (await this.extension)?.openWindow(mark)
    const window = await this.attachWindow(browser, await pageOpened, options)
    await window.load(options.url)
    await window.setPlace(placeToSet(this.places[options.kind] ?? options))
    await window.moveOntoScreen().catch(() => {}) // the window can still be used
    return window
  }

  /**
   * Resolves with the id of the first page whose address is wanted. It needs both events, because
   * a page can be created with one address and get another afterwards. If the browser ends first,
   * the promise rejects, so callers don't wait forever.
   */
  private nextPage(browser: BrowserPipe, isWanted: (url: string) => boolean): Promise<string> {
    return new Promise((resolve, reject) => {
      const check = ({ targetInfo }: { targetInfo: { type: string; url: string; targetId: string } }) => {
        if (targetInfo.type === 'page' && isWanted(targetInfo.url)) resolve(targetInfo.targetId)
      }
      browser.on('Target.targetCreated', check)
      browser.on('Target.targetInfoChanged', check)
      void browser.ended.then(() => reject(new Error('浏览器没有打开窗口')))
    })
  }

  windows(): ShellWindow[] {
    return [...this.open]
  }

  focusedWindow(): PageWindow | undefined {
    // If no window has been focused, or the focused one is closed, the window that has been open
    // longest is used.
    return this.focused && !this.focused.isClosed ? this.focused : [...this.open].at(0)
  }

  /** Returns the focused window if it is a tab in the user's own browser, because there is no display. */
  tab(): PageWindow | undefined {
    const window = this.focusedWindow()
    return window?.session ? undefined : window
  }

  /** Returns the address of a file for a tab. */
  offerFile(path: string): string {
    return this.server.offerFile(path)
  }

  offerPreview(path: string, workFolder?: string): string {
    return this.server.offerPreview(path, workFolder)
  }

  offerSite(page: string, workFolder?: string): string {
    return this.server.offerSite(page, workFolder)
  }

  /**
   * Does nothing if no extension has been loaded, as with windows that have no session. While one
   * is loading, this waits for it, and rejects if loading failed.
   */
  async setProxy(server: ProxyServer | undefined): Promise<void> {
    await (await this.extension)?.setProxy(server)
  }

  onAllClosed(listener: () => void): Unsubscribe {
    this.allClosed.add(listener)
    return () => void this.allClosed.delete(listener)
  }

  taskState(): TaskState {
    return { isRunning: this.isTaskRunning, isLastWindow: this.open.size === 1 }
  }

  setTaskRunning(on: boolean): void {
    this.isTaskRunning = on
    this.sendTaskState()
  }

  /**
   * Runs when a task starts or stops and also when a window opens or closes, because isLastWindow
   * depends on the number of windows.
   */
  private sendTaskState(): void {
    for (const window of this.open) window.send('desktop.onTaskState', this.taskState())
  }

  onLastHeldOpen(listener: () => void): Unsubscribe {
    this.lastHeldOpen.add(listener)
    return () => void this.lastHeldOpen.delete(listener)
  }

  async close(): Promise<void> {
    // Cleared first, so that closing the windows here doesn't call the listeners for the last
    // closed window.
    this.allClosed.clear()
    await Promise.all([...this.open].map((window) => window.close()))
    await this.browser?.close()
    this.server.close()
  }

  /**
   * Connects a window object to a page that the browser has already opened. The window is added
   * before it gets its key, because the server finds keys by searching the open windows.
   */
  private async attachWindow(
    browser: BrowserPipe,
    targetId: string,
    options: WindowOptions,
  ): Promise<PageWindow> {
    const session = await browser.attach(targetId)
    const window = this.add(new PageWindow(this.host(`http://${PAGE_HOST}`), options, session))
    this.targets.set(targetId, window)
    window.onClosed(() => this.targets.delete(targetId))
    session.on('Page.windowOpen', ({ url }) => void openAddress(url).catch(() => {})) // errors are ignored
    const { isExternal } = await this.options.cloudService()
    if (isExternal)
      await addCorsHeaders(session, new URL(serverConfig.SERVER_URL).origin, `http://${PAGE_HOST}`)
    // Comes last, once the service has started and any CORS headers are set up, since the page
    // needs both for its requests.
    await window.giveKey()
    return window
  }

  /**
   * The set is changed before the state is sent, so isLastWindow is already right: when the second
   * of two windows closes, the other one learns that it is now the last.
   */
  private add(window: PageWindow): PageWindow {
    this.open.add(window)
    this.sendTaskState()
    window.onClosed(() => {
      this.open.delete(window)
      this.sendTaskState()
      if (this.open.size === 0) for (const listener of this.allClosed) listener()
    })
    return window
  }

  /** Closes a window that a page has opened. Its address is opened in the default browser instead. */
  private async closePopup(
    browser: BrowserPipe,
    target: { targetId: string; openerId?: string },
  ): Promise<void> {
    // Targets without an opener among the program's windows are left alone. The address itself is
    // opened by the Page.windowOpen listener in attachWindow.
    if (!target.openerId || !this.targets.has(target.openerId)) return
    await browser.send('Target.closeTarget', { targetId: target.targetId }).catch(() => {}) // it may close itself
  }

  /** Watches a frame with a page of another site, which has its own session. */
  private async watchFrame(
    browser: BrowserPipe,
    target: { type: string; targetId: string; parentFrameId?: string },
  ): Promise<void> {
    // The id of a page's top frame equals its target id, so the parent frame leads straight to the
    // window.
    const window = target.type === 'iframe' && this.targets.get(target.parentFrameId ?? '')
    if (window) await window.watchFrame(await browser.attach(target.targetId))
  }

  /**
   * When the whole browser ends, the windows are told here instead of relying on an event for each
   * page.
   */
  private browserGone(): void {
    for (const window of this.open) void window.closedByBrowser()
  }

  /**
   * Waits for the service before returning serverConfig, from which the page learns the address.
   * Without a browser the version of the shell is empty.
   */
  private async facts(): Promise<HostFacts> {
    await this.options.cloudService()
    const version = await this.browser?.send('Browser.getVersion')
    const versions = {
      app: this.options.appVersion,
      runtime: process.version,
      desktopShell: version?.product ?? '',
    }
    const hasAgentsPage = process.env.QUORVEL_AGENTS_PAGE === '1'
    return { platform: process.platform, versions, serverConfig, hasAgentsPage }
  }

  /**
   * Searches just the open windows, so a key is no longer known once its window has closed.
   */
  private windowWithKey(key: string): PageWindow | undefined {
    return [...this.open].find((window) => isSameSecret(window.key, key))
  }

  private host(origin: string): PageWindowHost {
    return {
      origin,
      facts: () => this.facts(),
      handleCall: (window, operation, args) => this.options.bridge.dispatch(window, operation, args),
      openTab: (address) => {
        // A tab in the user's own browser can open the address itself. Without one, the address is
        // announced along with the reason.
        const tab = this.tab()
        if (tab) tab.sendTask({ kind: 'open', address })
        else this.options.announceAddress(address, this.noWindowReason)
      },
      // Returns true if the window has to stay, and tells the listeners first so that they can
      // react. With two windows open, or without a running task, it returns false and calls
      // nobody.
      keepLastWindowOpen: () => {
        const { isRunning, isLastWindow } = this.taskState()
        if (isRunning && isLastWindow) for (const listener of this.lastHeldOpen) listener()
        return isRunning && isLastWindow
      },
      onFocused: (window) => {
        this.focused = window
      },
      onMoved: (window, place) => {
        // These states aren't saved, so the next start uses the last normal or maximised place.
        if (place.windowState === 'minimized' || place.windowState === 'fullscreen') return
        // Avoids writing the file again if nothing has changed.
        if (isDeepStrictEqual(this.places[window.kind], place)) return
        this.places[window.kind] = place
        void writeJson(this.placesFile, this.places)
      },
      setZoom: async (...zoom) => {
        await (await this.extension)?.setZoom(...zoom)
      },
    }
  }
}

/**
 * Picks the fields that the browser accepts together. Without a saved position just the size is
 * set, so a window of 900 by 700 keeps whatever position the browser chose.
 */
function placeToSet(place: WindowPlace): Partial<WindowPlace> {
  if (place.windowState === 'maximized') return { windowState: 'maximized' } // the browser accepts no size here
  const { left, top, width, height } = place
  return left === undefined ? { width, height } : { left, top, width, height }
}

import { randomBytes } from 'node:crypto'
import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { EditCommand, TabTask } from '../../../shared/hostApi/desktop'
import type { HostFacts } from '../../../shared/hostApi/hostApi'
import { messageOf, type Unsubscribe } from '../../../shared/result'
import { decodeFrame, encodeFrame, openedElsewhere, type ToMain } from '../../../shared/wireCodec'
import type { Protocol } from 'devtools-protocol'
import { hideKey } from '../../base/program/maskSecrets'
import { withTimeout } from '../../base/processes/withTimeout'
import type { PipeSession } from '../browser/browserPipe'
import type { ShellWindow, WindowKind } from '../../bridge/ShellWindow'
import type { WindowOptions } from '../DesktopShell'

export interface WindowPlace {
  left?: number
  top?: number
  width: number
  height: number
  windowState?: 'normal' | 'maximized' | 'minimized' | 'fullscreen'
  /** The page's background colour, which the next start shows first. */
  background?: string
}

export interface PageWindowHost {
  handleCall(window: ShellWindow, operation: string, args: unknown[]): Promise<unknown>
  setZoom(browserWindow: number, factor: number, lasts: boolean): Promise<void>
  origin: string
  facts(): Promise<HostFacts>
  /** Opens an address in the user's own browser. */
  openTab(address: string): void
  /** Keeps the last window open while a task is running, and asks the user. Returns false if the window may close. */
  keepLastWindowOpen(): boolean
  onFocused(window: PageWindow): void
  onMoved(window: PageWindow, place: WindowPlace): void
}

type Bounds = Pick<WindowPlace, 'left' | 'top' | 'width' | 'height'>

/** Returns where to put a window of which less than half is on its screen; undefined if it can stay. */
export function placeOnScreen(window: Bounds, screen: Required<Bounds>): Bounds | undefined {
  const { left = 0, top = 0 } = window
  const shown = Math.min(left + window.width, screen.left + screen.width) - Math.max(left, screen.left)
  const isTitleShown = top >= screen.top - 20 && top < screen.top + screen.height - 40
  if (isTitleShown && shown >= Math.min(window.width, screen.width) / 2) return undefined
  const width = Math.min(window.width, screen.width)
  const height = Math.min(window.height, screen.height)
  return {
    left: screen.left + Math.floor((screen.width - width) / 2),
    top: screen.top + Math.floor((screen.height - height) / 2),
    width,
    height,
  }
}

const longestClosing = 500
let nextId = 1

/** A window of the program: the connection to its page, and the browser window around it. */
export class PageWindow implements ShellWindow {
  readonly id = nextId++
  readonly kind: WindowKind
  /** Identifies the calls of this window. */
  readonly key = randomBytes(32).toString('hex')
  isClosed = false
  isFullscreen = false
  private isClosing = false
  private socket: WebSocket | undefined
  private stream: Duplex | undefined
  private reportedFailure = ''
  private crashedAt = 0
  private placeTimer: NodeJS.Timeout | undefined
  private readonly closedListeners = new Set<() => void>()
  private readonly pageGoneListeners = new Set<() => void>()

  constructor(
    private readonly host: PageWindowHost,
    private readonly options: WindowOptions,
    readonly session?: PipeSession,
  ) {
    this.kind = options.kind
    hideKey(this.key) // a command could list processes, and the browser's command line can contain the address
  }

  /** Passes the key to the page that is loading and to all later ones, but never to frames or other sites. */
  async giveKey(): Promise<void> {
    const session = this.session
    if (!session) return
    session.on('Page.frameNavigated', ({ frame }) => this.reportFrameFailure(frame))
    session.on('Page.domContentEventFired', () => {
      void session.send('Page.resetNavigationHistory').catch(() => {}) // going back must not show an empty page
    })
    session.on(
      'Page.javascriptDialogOpening',
      ({ type }) => type === 'beforeunload' && this.askedToLeave(session),
    )
    session.on('Inspector.targetCrashed', () => this.reloadCrashed(session))
    const enabled = [session.send('Page.enable'), session.send('Inspector.enable')]
    const [facts] = await Promise.all([this.host.facts(), ...enabled])
    const given = JSON.stringify({ key: this.key, facts })
    const source = `if (self === top && location.origin === ${JSON.stringify(this.host.origin)}) window.__quorvelBridge = ${given}`
    await Promise.all([
      session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      session.send('Runtime.evaluate', { expression: source }),
    ])
  }

  /** Answers the browser's question whether to leave the page. If the program has no reason to, the user answers it. */
  private askedToLeave(session: PipeSession): void {
    const accept = this.isClosing
    if (accept || this.host.keepLastWindowOpen())
      void session.send('Page.handleJavaScriptDialog', { accept }).catch(() => {}) // already answered
  }

  /** Reloads a crashed page. If it soon crashes again, the browser's own message stays, which offers to reload. */
  private reloadCrashed(session: PipeSession): void {
    const crashesAgain = Date.now() - this.crashedAt < 10_000
    this.crashedAt = Date.now()
    if (!crashesAgain) void session.send('Page.reload').catch(() => {}) // the window may be closing
  }

  async watchFrame(session: PipeSession): Promise<void> {
    session.on('Page.frameNavigated', ({ frame }) => this.reportFrameFailure(frame))
    await session.send('Page.enable')
    const { frameTree } = await session.send('Page.getFrameTree')
    this.reportFrameFailure(frameTree.frame)
  }

  private reportFrameFailure({ parentId, loaderId, unreachableUrl: url }: Protocol.Page.Frame): void {
    if (!parentId || !url || loaderId === this.reportedFailure) return
    this.reportedFailure = loaderId
    this.send('window.onFrameFailed', { url, error: '页面无法打开' })
  }

  connect(socket: WebSocket, stream: Duplex): void {
    this.socket?.close(openedElsewhere)
    this.socket = socket
    this.stream = stream
    socket.on('message', (data) => void this.receive(decodeFrame<ToMain>(String(data)), socket))
    socket.on('error', () => socket.terminate())
  }

  send(event: string, ...values: unknown[]): boolean {
    if (this.socket?.readyState !== 1) return false
    this.batchEvents()
    this.socket.send(encodeFrame({ kind: 'event', event, values }))
    return true
  }

  /** Combines the events of one turn into one packet, because each packet wakes up the browser. */
  private batchEvents(): void {
    const { stream } = this
    if (!stream || stream.writableCorked > 0) return
    stream.cork()
    setImmediate(() => stream.uncork())
  }

  async load(url: string): Promise<void> {
    if (this.session) await this.session.send('Page.navigate', { url: this.host.origin + url })
    else this.host.openTab(`${this.host.origin}${url}#${this.key}`)
  }

  async goTo(url: string): Promise<void> {
    if (!this.session) return this.load(url)
    const expression = `history.replaceState(null, '', ${JSON.stringify(url)}); dispatchEvent(new PopStateEvent('popstate'))`
    await this.session.send('Runtime.evaluate', { expression })
  }

  async edit(command: EditCommand): Promise<void> {
    if (!this.session) return this.sendTask({ kind: 'edit', command })
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyDown', commands: [command] })
    await this.session.send('Input.dispatchKeyEvent', { type: 'keyUp' })
  }

  async restore(): Promise<void> {
    const place = await this.place()
    if (place?.windowState === 'minimized') await this.setPlace({ windowState: 'normal' })
    await this.session?.send('Page.bringToFront')
  }

  async setFullscreen(on: boolean): Promise<void> {
    if (!this.session) return this.sendTask({ kind: 'fullscreen', on })
    await this.setPlace({ windowState: on ? 'fullscreen' : 'normal' })
  }

  async setZoom(level: number, lasts: boolean): Promise<void> {
    const factor = 1.2 ** level
    if (!this.session) return this.sendTask({ kind: 'zoom', factor })
    const { windowId } = await this.session.send('Browser.getWindowForTarget')
    await this.host.setZoom(windowId, factor, lasts)
  }

  async pathOfFile(id: number): Promise<string | null> {
    const { session } = this
    if (!session) return null
    const { result } = await session.send('Runtime.evaluate', {
      expression: `window.__quorvelFiles?.get(${Number(id)})`,
    })
    if (!result.objectId) return null
    const { path } = await session.send('DOM.getFileInfo', { objectId: result.objectId })
    return path || null
  }

  /**
   * Lets the page carry out a task. This is needed for a tab in the user's own browser, which only its page can
   * control.
   */
  sendTask(task: TabTask): void {
    this.send('desktop.onTabTask', task)
  }

  /** Closes the window. The connection stays open until the page is gone, so that it can still store its data. */
  async close(): Promise<void> {
    this.isClosing = true
    if (this.session && !this.isClosed) {
      const gone = new Promise<void>((resolve) => this.onClosed(resolve))
      this.session.send('Page.close').catch(() => {}) // it may be closed already
      await withTimeout(gone, longestClosing)
    }
    this.closed()
  }

  onClosed(listener: () => void): Unsubscribe {
    this.closedListeners.add(listener)
    return () => void this.closedListeners.delete(listener)
  }

  onPageGone(listener: () => void): Unsubscribe {
    this.pageGoneListeners.add(listener)
    return () => void this.pageGoneListeners.delete(listener)
  }

  private pageGone(): void {
    for (const listener of this.pageGoneListeners) listener()
  }

  /** Called when the browser has closed the window. Waits for the last messages of its page. */
  async closedByBrowser(): Promise<void> {
    const { socket } = this
    if (socket && socket.readyState !== socket.CLOSED)
      await withTimeout(new Promise((resolve) => socket.once('close', resolve)), longestClosing)
    this.closed()
  }

  private closed(): void {
    if (this.isClosed) return
    this.isClosed = true
    clearTimeout(this.placeTimer)
    this.socket?.terminate()
    this.pageGone()
    for (const listener of this.closedListeners) listener()
  }

  async place(): Promise<WindowPlace | undefined> {
    const found = await this.session?.send('Browser.getWindowForTarget')
    return found?.bounds as WindowPlace | undefined
  }

  async setPlace(bounds: Partial<WindowPlace>): Promise<void> {
    if (!this.session) return
    const { windowId } = await this.session.send('Browser.getWindowForTarget')
    await this.session.send('Browser.setWindowBounds', { windowId, bounds })
  }

  /** Moves a window back that is mostly outside all screens, as after a monitor was unplugged. */
  async moveOntoScreen(): Promise<void> {
    const place = await this.place()
    if (!place || !this.session || place.windowState !== 'normal') return
    const expression = `({ left: screen.availLeft, top: screen.availTop, width: screen.availWidth, height: screen.availHeight })`
    const { result } = await this.session.send('Runtime.evaluate', { expression, returnByValue: true })
    const moved = placeOnScreen(place, result.value as Required<Bounds>) // the screen that shows most of the window
    if (moved) await this.setPlace(moved)
  }

  private async receive(frame: ToMain, socket: WebSocket): Promise<void> {
    if (frame.kind === 'begin') return this.pageGone()
    if (frame.kind === 'state') return this.stateChanged(frame)
    try {
      const value = await this.host.handleCall(this, frame.operation, frame.args)
      socket.send(encodeFrame({ kind: 'answer', id: frame.id, value }))
    } catch (error) {
      const message = messageOf(error)
      socket.send(encodeFrame({ kind: 'failure', id: frame.id, message }))
    }
  }

  private stateChanged(state: ToMain & { kind: 'state' }): void {
    if (state.focused) this.host.onFocused(this)
    if (state.fullscreen !== undefined && state.fullscreen !== this.isFullscreen) {
      this.isFullscreen = state.fullscreen
      this.send('window.onFullscreenChange', state.fullscreen)
    }
    clearTimeout(this.placeTimer)
    this.placeTimer = setTimeout(() => void this.checkPlace(state.background).catch(() => {}), 300) // the window may close meanwhile
  }

  /** Enlarges a window that is smaller than its minimum size, and stores its position. */
  private async checkPlace(background: string | undefined): Promise<void> {
    const place = await this.place()
    if (!place || this.isClosed) return
    const { minWidth, minHeight } = this.options
    if (place.windowState === 'normal' && (place.width < minWidth || place.height < minHeight)) {
      place.width = Math.max(place.width, minWidth)
      place.height = Math.max(place.height, minHeight)
      await this.setPlace({ width: place.width, height: place.height })
    }
    this.host.onMoved(this, { ...place, background })
  }
}

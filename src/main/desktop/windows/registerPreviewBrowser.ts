/*
 * Streams a hidden browser page into a window's side panel over the bridge and passes the user's
 * input back to it. The handlers find the calling window's preview in a shared map, which holds at
 * most one for each window. Frames and navigation state flow the other way, pushed to the window
 * by listeners on the page's session. A preview must be started before it shows a picture, and
 * opening a new one first closes the old one.
 */
import type { PreviewInput } from '../../../shared/hostApi/preview'
import { failure } from '../../../shared/result'
import type { Bridge } from '../../bridge/bridge'
import type { ShellWindow } from '../../bridge/ShellWindow'
import type { HiddenPage, HiddenPages } from '../browser/hiddenPages'

interface Size {
  width: number
  height: number
}

/** Registers the browser inside a window's side panel: a hidden page whose picture is streamed, one for each window. */
export function registerPreviewBrowser(bridge: Bridge, pages: HiddenPages): void {
  const open = new Map<ShellWindow, Preview>()
  // Undefined when the window has no preview, so the handlers that use it with `?.` then do
  // nothing.
  const current = () => open.get(callingWindow(bridge))
  // The entry is removed before the wait, so a second call in the meantime finds nothing and can't
  // close the same page twice.
  const close = async (window: ShellWindow) => {
    const preview = open.get(window)
    open.delete(window)
    await preview?.close()
  }

  bridge.handle('previewBrowser', {
    async open(url, size) {
      const window = callingWindow(bridge)
      try {
        await close(window)
        const preview = new Preview(bridge, window, await pages.open(size))
        // Stored before starting and navigating, so that a page whose address fails to load can
        // still be navigated again or closed.
        open.set(window, preview)
        window.onClosed(() => void close(window))
        await preview.start(size)
        await preview.navigate(url)
        return { success: true }
      } catch (error) {
        return failure(error)
      }
    },
    async navigate(url) {
      try {
        await current()?.navigate(url)
        return { success: true }
      } catch (error) {
        return failure(error)
      }
    },
    back: () => current()?.move(-1),
    forward: () => current()?.move(1),
    reload: () => current()?.reload(),
    input: (input) => current()?.input(input),
    resize: (size) => current()?.resize(size),
    close: () => close(callingWindow(bridge)),
  })
}

function callingWindow(bridge: Bridge): ShellWindow {
  const window = bridge.callingWindow()
  if (!window) throw new Error('只能从窗口里调用')
  return window
}

class Preview {
  constructor(
    private readonly bridge: Bridge,
    private readonly window: ShellWindow,
    private readonly page: HiddenPage,
  ) {
    const { session } = page
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      bridge.send(window, 'previewBrowser', 'onFrame', { image: data })
      // Chromium holds back further frames until earlier ones are acknowledged, so without this
      // the picture would soon freeze.
      session.send('Page.screencastFrameAck', { sessionId }).catch(() => {}) // closed meanwhile
    })
    // A frame with a parent is an embedded one, whose navigation doesn't change the address to
    // show.
    session.on('Page.frameNavigated', ({ frame }) => !frame.parentId && void this.tellState())
    session.on('Page.navigatedWithinDocument', () => void this.tellState())
  }

  /**
   * The viewport and the largest picture have the same size at scale 1, so a pixel of the picture
   * is a pixel of the page.
   */
  async start({ width, height }: Size): Promise<void> {
    const { session } = this.page
    await session.send('Emulation.setDeviceMetricsOverride', {
      width,
      height,
      deviceScaleFactor: 1,
      mobile: false,
    })
    await session.send('Page.startScreencast', {
      format: 'jpeg',
      quality: 80,
      maxWidth: width,
      maxHeight: height,
    })
  }

  /**
   * The picture's limits are fixed when the screencast starts, so it has to be stopped and started
   * again.
   */
  async resize(size: Size): Promise<void> {
    await this.page.session.send('Page.stopScreencast')
    await this.start(size)
  }

  async navigate(url: string): Promise<void> {
    // `URL.canParse` keeps the constructor from throwing. For example, `example.com` gives an
    // empty protocol and `localhost:3000` gives `localhost:`, so both are refused.
    const protocol = URL.canParse(url) ? new URL(url).protocol : ''
    if (protocol !== 'http:' && protocol !== 'https:') throw new Error('只支持 HTTP/HTTPS 网页')
    // A failed load, such as an unknown host, is reported in `errorText` instead of rejecting the
    // command.
    const { errorText } = await this.page.session.send('Page.navigate', { url })
    if (errorText) throw new Error(`页面无法打开：${errorText}`)
  }

  async move(step: 1 | -1): Promise<void> {
    const { currentIndex, entries } = await this.page.session.send('Page.getNavigationHistory')
    const entry = entries[currentIndex + step]
    // Entry 0 is the empty first page and is never a target: from index 1, a step of -1 gives 0
    // and nothing happens. Past the last entry, `entry` is undefined.
    if (entry && currentIndex + step > 0)
      await this.page.session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  async reload(): Promise<void> {
    await this.page.session.send('Page.reload')
  }

  async input(input: PreviewInput): Promise<void> {
    const { session } = this.page
    if (input.kind === 'text') return session.send('Input.insertText', { text: input.text })
    if (input.kind === 'key') {
      const type = input.type === 'down' ? 'rawKeyDown' : 'keyUp'
      // A key that isn't in `keyCodes` spreads undefined, which adds no fields.
      return session.send('Input.dispatchKeyEvent', { type, key: input.key, ...keyCodes[input.key] })
    }
    const { x, y } = input
    if (input.kind === 'wheel') {
      const { deltaX, deltaY } = input
      return session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY })
    }
    const type = ({ move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' } as const)[input.type]
    const button = input.button ?? 'none'
    return session.send('Input.dispatchMouseEvent', {
      type,
      x,
      y,
      button,
      clickCount: input.type === 'move' ? 0 : 1,
    })
  }

  async close(): Promise<void> {
    await this.page.close()
  }

  private async tellState(): Promise<void> {
    // The events don't tell the position in the history, so it is asked for after each navigation.
    const history = await this.page.session.send('Page.getNavigationHistory').catch(() => undefined)
    if (!history) return // closed meanwhile
    const { currentIndex, entries } = history
    this.bridge.send(this.window, 'previewBrowser', 'onState', {
      url: entries[currentIndex]?.url ?? '',
      canGoBack: currentIndex > 1, // the first entry is the empty page that it began with
      canGoForward: currentIndex < entries.length - 1,
    })
  }
}

/** Keys that act and write nothing. */
const keyCodes: Record<string, { windowsVirtualKeyCode: number; text?: string }> = {
  Backspace: { windowsVirtualKeyCode: 8 },
  Tab: { windowsVirtualKeyCode: 9 },
  Enter: { windowsVirtualKeyCode: 13, text: '\r' },
  Escape: { windowsVirtualKeyCode: 27 },
  PageUp: { windowsVirtualKeyCode: 33 },
  PageDown: { windowsVirtualKeyCode: 34 },
  End: { windowsVirtualKeyCode: 35 },
  Home: { windowsVirtualKeyCode: 36 },
  ArrowLeft: { windowsVirtualKeyCode: 37 },
  ArrowUp: { windowsVirtualKeyCode: 38 },
  ArrowRight: { windowsVirtualKeyCode: 39 },
  ArrowDown: { windowsVirtualKeyCode: 40 },
  Delete: { windowsVirtualKeyCode: 46 },
}

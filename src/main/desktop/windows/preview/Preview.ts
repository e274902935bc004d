import { randomUUID } from 'node:crypto'
import { dirname, isAbsolute, join, relative, sep } from 'node:path'
import type {
  PageAction,
  PageRequest,
  PreviewInput,
  PreviewPicker,
  PreviewSize,
} from '../../../../shared/hostApi/preview'
import type { Unsubscribe } from '../../../../shared/result'
import { TIMED_OUT, withTimeout } from '../../../base/processes/withTimeout'
import type { Bridge } from '../../../bridge/bridge'
import type { ShellWindow } from '../../../bridge/ShellWindow'
import type { HiddenPages, PageQuestion } from '../../browser/hiddenPages'
import type { DesktopShell } from '../../DesktopShell'
import { statExisting } from '../../system/openOutside'
import { staysBlank } from './inPage/staysBlank'
import { drawPickers } from './inPage/drawPickers'
import { handOverPickers, type PickerWorld } from './inPage/handOverPickers'
import { reportActions } from './inPage/reportActions'
import { saveDownload } from './saveDownload'

/** A page that opens dialogs endlessly would block the whole window. */
const MOST_MESSAGES = 30

export type PreviewShell = Pick<
  DesktopShell,
  'openAddress' | 'offerSite' | 'chooseFile' | 'messageBox' | 'askForText'
>

/** Information about the development servers of the user's projects. */
export interface ProjectServers {
  inFolder(folder: string): Promise<string | undefined>
  ofFile(path: string): Promise<string | undefined>
  /** Returns the command that starts the server of a file's project. */
  startCommandOf(path: string): string | undefined
}

interface Services {
  shell: PreviewShell
  pages: HiddenPages
  servers: ProjectServers
  sites: WeakMap<ShellWindow, Site>
}

/** The name of the isolated world in which our scripts run, so that the page can't access them. */
const OWN_WORLD = 'quorvel'
const LONGEST_PAUSE_MS = 1000
/** How long after a click a page may copy a text, as in other browsers. */
const COPY_AFTER_CLICK_MS = 5000
/** How long after a click a page may offer files. It may have to create them first. */
const DOWNLOAD_AFTER_CLICK_MS = 60_000
const LONGEST_LOADING_MS = 30_000
const LONGEST_DRAWING_MS = 3000

const failures: Record<string, string> = {
  'net::ERR_CONNECTION_REFUSED': '这个地址上没有服务在运行',
  'net::ERR_NAME_NOT_RESOLVED': '找不到这个网站',
  'net::ERR_INTERNET_DISCONNECTED': '没有网络连接',
  'net::ERR_HTTP_RESPONSE_CODE_FAILURE': '这个地址上没有网页',
}

/** A web page on this machine that is shown in the preview. */
export interface Site {
  origin: string
  /** The folder of the page that was requested. */
  folder: string
  /** The page that is shown now, after following links. */
  address: string
  workFolder?: string
}

/** A hidden page whose picture is streamed to a window. The user's input in that window is passed to the page. */
export class Preview {
  private readonly page
  stopWatching: Unsubscribe | undefined
  size: PreviewSize = { width: 800, height: 600 }
  /** The last requested address. `workFolder` is the user's workspace. */
  address = ''
  workFolder: string | undefined
  /** Also true before the first address was requested. */
  private isNavigating = true
  private requestedLoaderId: string | undefined
  private shownLoaderId = ''
  private messages = 0
  /** The time of the user's last click or key in the page. */
  private pressedAt = -Infinity

  constructor(
    private readonly bridge: Bridge,
    private readonly services: Services,
    private readonly window: ShellWindow,
  ) {
    this.page = this.start(services.pages)
    this.page.catch(() => {}) // reported to the callers that use the page
  }

  /** Shows a dialog of the page, such as `alert`, to the user and returns the answer. */
  private async ask({ type, message, defaultPrompt = '' }: PageQuestion): Promise<boolean | string> {
    if (type === 'beforeunload') return true
    if (++this.messages > MOST_MESSAGES) return false
    const text = message || '网页的消息'
    const detail = '来自预览中的网页'
    if (type === 'prompt')
      return (await this.services.shell.askForText({ text, detail, initial: defaultPrompt })) ?? false
    const buttons = type === 'confirm' ? ['确定', '取消'] : ['好']
    return (await this.services.shell.messageBox({ text, detail, buttons })) === 0
  }

  private async start(pages: HiddenPages) {
    const page = await pages.open(this.size, {
      ask: (question) => this.ask(question),
      takeDownload: (name) =>
        this.isNavigating || this.wasPressed(DOWNLOAD_AFTER_CLICK_MS)
          ? (path) => this.save(name, path)
          : undefined,
    })
    const { session } = page
    session.on('Page.screencastFrame', ({ data, sessionId }) => {
      this.bridge.send(this.window, 'previewBrowser', 'onFrame', { image: data })
      session.send('Page.screencastFrameAck', { sessionId }).catch(() => {}) // the page was closed meanwhile
    })
    // Several events are needed: a page from the history doesn't load again, and a new one is in the history only
    // after loading.
    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId) return
      this.shownLoaderId = frame.loaderId
      void this.sendState()
    })
    session.on('Page.domContentEventFired', () => void this.sendState())
    session.on('Page.navigatedWithinDocument', () => void this.sendState())
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      if (userGesture) this.services.shell.openAddress(url).catch(() => {}) // it isn't a web address
    })
    session.on('Page.fileChooserOpened', ({ backendNodeId }) => {
      if (backendNodeId) this.chooseFile(backendNodeId).catch(() => {}) // the page has changed meanwhile
    })
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true })
    const binding = `report${randomUUID()}`
    session.on('Runtime.bindingCalled', ({ payload }) => this.follow(JSON.parse(payload) as PageRequest))
    await session.send('Runtime.enable') // otherwise, the binding is missing in later pages
    await session.send('Runtime.addBinding', { name: binding })
    await session.send('Page.addScriptToEvaluateOnNewDocument', {
      source: `(${String(reportActions)})('${binding}')`,
    })
    for (const script of [drawPickers, handOverPickers])
      await session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: `(${String(script)})()`,
        worldName: OWN_WORLD,
      })
    return page
  }

  private wasPressed(withinMs: number): boolean {
    return Date.now() - this.pressedAt < withinMs
  }

  private follow(request: PageRequest): void {
    if (request.kind === 'print' || this.wasPressed(COPY_AFTER_CLICK_MS)) this.sendAction(request)
  }

  private async save(name: string, downloaded: string | undefined): Promise<void> {
    const path = downloaded && (await saveDownload(downloaded, name).catch(() => undefined))
    this.sendAction(path ? { kind: 'saved', path } : { kind: 'unsaved', name })
  }

  private sendAction(action: PageAction): void {
    this.bridge.send(this.window, 'previewBrowser', 'onAction', action)
  }

  /** Lets the user choose a file for a file input that was clicked. */
  private async chooseFile(backendNodeId: number): Promise<void> {
    const { session } = await this.page
    const file = await this.services.shell.chooseFile({ title: '选择要交给网页的文件' })
    if (file) await session.send('DOM.setFileInputFiles', { files: [file], backendNodeId })
  }

  /** Whether the page doesn't respond, for example because of an endless loop. Then it can't open another address. */
  async isUnresponsive(): Promise<boolean> {
    const { session } = await this.page
    const answer = session.send('Runtime.evaluate', { expression: '1' }).catch(() => TIMED_OUT)
    return (await withTimeout(answer, LONGEST_PAUSE_MS)) === TIMED_OUT
  }

  async resize(size: PreviewSize): Promise<void> {
    this.size = size
    const { width, height, scale = 1 } = size
    const { session } = await this.page
    await session.send('Page.stopScreencast')
    const metrics = { width, height, deviceScaleFactor: scale, mobile: false }
    await session.send('Emulation.setDeviceMetricsOverride', metrics)
    await session.send('Page.startScreencast', {
      format: 'jpeg',
      quality: 80,
      maxWidth: Math.ceil(width * scale),
      maxHeight: Math.ceil(height * scale),
    })
  }

  /** Whether the last requested page has replaced the previous one, even if it is still loading. */
  hasLeftPreviousPage(): boolean {
    return !this.isNavigating && (!this.requestedLoaderId || this.requestedLoaderId === this.shownLoaderId)
  }

  async navigate(address: string, workFolder?: string): Promise<void> {
    this.isNavigating = true
    this.pressedAt = -Infinity // the click was meant for the previous page
    this.address = address
    this.workFolder = workFolder
    const { session } = await this.page
    const served = isAbsolute(address) ? await this.services.servers.ofFile(address) : undefined
    const going = this.urlOf(address, served).then((url) => session.send('Page.navigate', { url }))
    const gone = await withTimeout(going, LONGEST_LOADING_MS).finally(() => (this.isNavigating = false))
    if (gone === TIMED_OUT) throw new Error('页面一直没有响应')
    const { errorText, loaderId, isDownload } = gone
    if (isDownload) {
      this.pressedAt = Date.now() // the user has asked for this file
      void this.sendState()
    }
    this.requestedLoaderId = errorText ? undefined : loaderId
    // The navigation was replaced by another one or became a download. That is no error: show the current page again.
    if (errorText === 'net::ERR_ABORTED') await this.resize(this.size)
    else if (errorText) throw new Error(`页面无法打开：${failures[errorText] ?? errorText}`)
    else if (isAbsolute(address) && !served) await this.throwIfBlank(address)
  }

  /** Throws if the page stays empty because it needs the development server of its project. */
  private async throwIfBlank(path: string): Promise<void> {
    const command = this.services.servers.startCommandOf(path)
    if (!command) return
    const { session } = await this.page
    const looking = session
      .send('Runtime.evaluate', {
        expression: `(${String(staysBlank)})()`,
        awaitPromise: true,
        returnByValue: true,
      })
      .then(({ result }) => result.value === true)
      .catch(() => false) // it has changed to another page
    if ((await withTimeout(looking, LONGEST_DRAWING_MS)) === true)
      throw new Error(
        `这个网页要由项目的开发服务器提供，直接打开是空白的。请让智能体启动服务器（${command}），或者在终端里启动，再点「重试」`,
      )
  }

  private async urlOf(address: string, served?: string): Promise<string> {
    if (served) return served
    if (isAbsolute(address)) {
      await statExisting(address)
      const site = this.services.sites.get(this.window)
      // When reloading a page in a subfolder, keep the site's root folder, so that the page still finds its files.
      if (site?.address === address && site.workFolder === this.workFolder) {
        const way = relative(site.folder, address).split(sep).map(encodeURIComponent)
        return `${site.origin}/${way.join('/')}`
      }
      const url = this.services.shell.offerSite(address, this.workFolder)
      const { origin } = new URL(url)
      const { workFolder } = this
      this.services.sites.set(this.window, { origin, folder: dirname(address), address, workFolder })
      return url
    }
    const protocol = URL.canParse(address) ? new URL(address).protocol : ''
    if (protocol !== 'http:' && protocol !== 'https:') throw new Error('只支持 HTTP/HTTPS 网页')
    return address
  }

  async move(step: 1 | -1): Promise<void> {
    const { session } = await this.page
    const { currentIndex, entries } = await session.send('Page.getNavigationHistory')
    const entry = entries[currentIndex + step]
    if (entry && currentIndex + step > 0)
      await session.send('Page.navigateToHistoryEntry', { entryId: entry.id })
  }

  async reload(): Promise<void> {
    if (this.isNavigating) return // it would cancel the navigation, which loads the page anyway
    const { session } = await this.page
    await session.send('Page.reload')
  }

  async input(input: PreviewInput): Promise<PreviewPicker | undefined> {
    await this.enter(input)
    const mayPress = input.kind === 'mouse' || (input.kind === 'key' && /^(?: |Enter)$/.test(input.key))
    if (!mayPress || input.type !== 'up') return undefined
    return this.callPicker('pressedPicker').catch(() => undefined) // the page has changed to another one
  }

  private async callPicker<Name extends keyof PickerWorld>(
    name: Name,
    ...values: Parameters<PickerWorld[Name]>
  ) {
    const { session } = await this.page
    const { frameTree } = await session.send('Page.getFrameTree')
    const world = { frameId: frameTree.frame.id, worldName: OWN_WORLD }
    const { executionContextId: contextId } = await session.send('Page.createIsolatedWorld', world)
    const expression = `globalThis.${name}?.(...${JSON.stringify(values)})`
    const { result } = await session.send('Runtime.evaluate', { expression, contextId, returnByValue: true })
    return result.value as ReturnType<PickerWorld[Name]>
  }

  private async enter(input: PreviewInput): Promise<void> {
    const { session } = await this.page
    if ('type' in input && input.type !== 'move') this.pressedAt = Date.now()
    if (input.kind === 'choice') return this.callPicker('choose', input.value)
    if (input.kind === 'text') return session.send('Input.insertText', { text: input.text })
    if (input.kind === 'key') {
      const { key, code, keyCode: windowsVirtualKeyCode, text, held: modifiers, command } = input
      const type = input.type === 'up' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown'
      const commands = command && [command]
      const pressed = { type, key, code, windowsVirtualKeyCode, text, modifiers, commands } as const
      return session.send('Input.dispatchKeyEvent', pressed)
    }
    const { x, y } = input
    if (input.kind === 'wheel') {
      const { deltaX, deltaY } = input
      return session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY })
    }
    const type = ({ move: 'mouseMoved', down: 'mousePressed', up: 'mouseReleased' } as const)[input.type]
    const { button = 'none', clicks: clickCount = 0, held: modifiers } = input
    return session.send('Input.dispatchMouseEvent', { type, x, y, button, clickCount, modifiers })
  }

  async selectedText(): Promise<string> {
    const { session } = await this.page
    const { result } = await session.send('Runtime.evaluate', { expression: 'String(getSelection())' })
    return typeof result.value === 'string' ? result.value : ''
  }

  async close(): Promise<void> {
    this.stopWatching?.()
    await this.page.then(
      (page) => page.close(),
      () => {}, // it was never opened
    )
  }

  private async sendState(): Promise<void> {
    const { session } = await this.page
    const history = await session.send('Page.getNavigationHistory').catch(() => undefined)
    if (!history) return // closed meanwhile
    const { currentIndex, entries } = history
    this.bridge.send(this.window, 'previewBrowser', 'onState', {
      address: this.addressOf(entries[currentIndex]?.url ?? ''),
      canGoBack: currentIndex > 1, // the first entry is the initial empty page
      canGoForward: currentIndex < entries.length - 1,
    })
  }

  private addressOf(url: string): string {
    const site = this.services.sites.get(this.window)
    if (!site || !url.startsWith(`${site.origin}/`)) return url
    site.address = join(site.folder, decodeURIComponent(new URL(url).pathname))
    return site.address
  }
}

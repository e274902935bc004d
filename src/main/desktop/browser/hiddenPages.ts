import { setTimeout as wait } from 'node:timers/promises'
import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { isRecord, parseRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import { BrowserPipe, type PipeSession } from './browserPipe'
import { browserFolder, findBrowser, quietArguments } from './browser'
import { clearProfileLock } from './clearProfileLock'
import { passDownloads, type TakeDownload } from './pageDownloads'

const loadMs = 30_000

interface HiddenPage {
  session: PipeSession
  close(): Promise<void>
}

/** A dialog that a page opens with `alert`, `confirm` or `prompt`. */
export interface PageQuestion {
  type: string
  message: string
  defaultPrompt?: string
}

/** Shows the dialog to the user. Returns whether the user agrees, or the entered text. */
type AskForPage = (question: PageQuestion) => Promise<boolean | string>

interface PageUser {
  /** Without it, the page's dialogs are dismissed. */
  ask?: AskForPage
  /** Without it, the page's downloads are cancelled. */
  takeDownload?: TakeDownload
}

/** Opens pages in a second, headless browser, because a new page in the first one would open a visible window. */
export class HiddenPages {
  private browser: Promise<BrowserPipe> | undefined
  private readonly downloadTakers = new Map<PipeSession, TakeDownload>()

  constructor(private readonly profile: string) {}

  async open(
    size: { width: number; height: number },
    { ask, takeDownload }: PageUser = {},
  ): Promise<HiddenPage> {
    const browser = await this.started()
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' })
    const session = await browser.attach(targetId)
    await session.send('Page.enable')
    await session.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })
    // An unanswered dialog would block the page forever.
    const reply = async (question: PageQuestion) => {
      const answer = (await ask?.(question).catch(() => false)) ?? false
      const result = typeof answer === 'string' ? { accept: true, promptText: answer } : { accept: answer }
      await session.send('Page.handleJavaScriptDialog', result).catch(() => {}) // the page may be closed
    }
    session.on('Page.javascriptDialogOpening', (question) => void reply(question))
    if (takeDownload) this.downloadTakers.set(session, takeDownload)
    return {
      session,
      close: async () => {
        this.downloadTakers.delete(session)
        await browser.send('Target.closeTarget', { targetId }).catch(() => {}) // it may be closed already
      },
    }
  }

  async close(): Promise<void> {
    await (await this.browser?.catch(() => undefined))?.close()
  }

  private started(): Promise<BrowserPipe> {
    this.browser ??= this.start().catch((error: unknown) => {
      this.browser = undefined
      throw error
    })
    return this.browser
  }

  private async start(): Promise<BrowserPipe> {
    const program = findBrowser()
    if (!program) throw new Error('没有找到浏览器')
    const profile = browserFolder(program, this.profile)
    await clearProfileLock(profile)
    await disablePreconnecting(profile)
    const browser = BrowserPipe.start(program, [
      '--headless=new',
      `--user-data-dir=${profile}`,
      ...quietArguments(),
      '--mute-audio',
      '--deny-permission-prompts',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ])
    void browser.ended.then(() => (this.browser = undefined))
    await passDownloads(browser, join(profile, 'downloads'), this.downloadTakers)
    // Close pages that were opened by a page, because nobody can see them.
    browser.on('Target.targetCreated', ({ targetInfo: { openerId, targetId } }) => {
      if (openerId) browser.send('Target.closeTarget', { targetId }).catch(() => {}) // it may close itself
    })
    await browser.send('Target.setDiscoverTargets', { discover: true })
    return browser
  }
}

/** Keeps pages from looking up hosts in advance, because `mayRequest` couldn't prevent that. */
async function disablePreconnecting(profile: string): Promise<void> {
  const file = join(profile, 'Default', 'Preferences')
  const { net, ...others } = parseRecord(await readFile(file, 'utf8').catch(() => '')) ?? {}
  await mkdir(dirname(file), { recursive: true })
  const changed = { ...others, net: { ...(isRecord(net) ? net : {}), network_prediction_options: 2 } }
  await writeFile(file, JSON.stringify(changed))
}

interface CaptureOptions {
  width: number
  height: number
  /** How long to wait after the page has loaded, so that it can draw late content. */
  waitMs: number
  signal?: AbortSignal
  /** If the picture is larger than this, it is captured again at half the size. */
  mostBytes?: number
  /** Decides about each request of the page. Without it, all are allowed. */
  mayRequest?: (request: PageRequest) => boolean
}

export interface PageRequest {
  url: string
  method: string
}

/** Captures a page as a PNG picture. */
export async function capturePage(
  pages: HiddenPages,
  url: string,
  options: CaptureOptions,
): Promise<Uint8Array> {
  const { width, height, waitMs, signal, mostBytes = Infinity, mayRequest } = options
  signal?.throwIfAborted()
  const page = await pages.open({ width, height })
  try {
    if (mayRequest) await filterRequests(page.session, mayRequest)
    await load(page.session, url, signal)
    await pause(waitMs, signal)
    for (let deviceScaleFactor = 1; ; deviceScaleFactor /= 2) {
      const metrics = { width, height, deviceScaleFactor, mobile: false }
      await page.session.send('Emulation.setDeviceMetricsOverride', metrics)
      const png = await takePicture(page.session)
      if (png.length <= mostBytes) return png
    }
  } finally {
    await page.close()
  }
}

const mostAttempts = 5

/** Takes a picture of the shown page. Tries again if the page is just giving way to another one. */
async function takePicture(session: PipeSession): Promise<Buffer> {
  for (let attempt = 1; ; attempt++) {
    try {
      const { data } = await session.send('Page.captureScreenshot', { format: 'png' })
      return Buffer.from(data, 'base64')
    } catch (error) {
      if (attempt === mostAttempts || !messageOf(error).includes('active page')) throw error
      await wait(200 * attempt)
    }
  }
}

/** The protocol can't intercept these connections. Those to this machine are needed by development servers. */
const onlyLocalSockets = `
delete globalThis.RTCPeerConnection
globalThis.WebSocket = class extends WebSocket {
  constructor(url, ...more) {
    const { hostname } = new URL(url, location.href)
    if (!/^(?:localhost|127\\..+|\\[::1\\]|.+\\.localhost)$/.test(hostname))
      throw new DOMException('blocked: ' + hostname, 'SecurityError')
    super(url, ...more)
  }
}`

async function filterRequests(
  session: PipeSession,
  mayRequest: (request: PageRequest) => boolean,
): Promise<void> {
  session.on('Fetch.requestPaused', ({ requestId, request }) => {
    const decided = mayRequest(request)
      ? session.send('Fetch.continueRequest', { requestId })
      : session.send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' })
    decided.catch(() => {}) // the page may be closed
  })
  await session.send('Fetch.enable', {})
  await session.send('Page.addScriptToEvaluateOnNewDocument', { source: onlyLocalSockets })
}

async function load(session: PipeSession, url: string, signal: AbortSignal | undefined): Promise<void> {
  const loaded = new Promise<void>((resolve) => session.on('Page.loadEventFired', () => resolve()))
  const finish = async () => {
    const { errorText } = await session.send('Page.navigate', { url })
    if (errorText) throw new Error(errorText)
    await loaded
    return true
  }
  const isLoaded = await Promise.race([finish(), pause(loadMs, signal)])
  if (!isLoaded) throw new Error('页面加载超时（>30s）')
}

/** Waits. Throws the signal's reason once it is aborted. */
async function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  await wait(ms, undefined, { signal }).catch(() => signal?.throwIfAborted())
}

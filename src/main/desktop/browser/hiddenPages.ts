import { BrowserPipe, type PipeSession } from './browserPipe'
import { browserFolder, findBrowser } from './browser'
import { clearProfileLock } from './clearProfileLock'

const loadMs = 30_000

export interface HiddenPage {
  session: PipeSession
  close(): Promise<void>
}

/** What a page asks by its `alert`, `confirm` or `prompt`. */
export interface PageQuestion {
  type: string
  message: string
  defaultPrompt?: string
}

/** Returns whether the user agrees, or the text that was asked for. */
type AskForPage = (question: PageQuestion) => Promise<boolean | string>

/** A second browser that never shows a window: a page in the first one would open a visible one. */
export class HiddenPages {
  private browser: Promise<BrowserPipe> | undefined

  constructor(private readonly profile: string) {}

  /** `ask` answers what the page asks; without it nobody does. */
  async open(size: { width: number; height: number }, ask?: AskForPage): Promise<HiddenPage> {
    const browser = await this.started()
    const { targetId } = await browser.send('Target.createTarget', { url: 'about:blank' })
    const session = await browser.attach(targetId)
    await session.send('Page.enable')
    await session.send('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 1, mobile: false })
    // A page's alert or question would wait for ever.
    const reply = async (question: PageQuestion) => {
      const answer = (await ask?.(question).catch(() => false)) ?? false
      const result = typeof answer === 'string' ? { accept: true, promptText: answer } : { accept: answer }
      await session.send('Page.handleJavaScriptDialog', result).catch(() => {}) // the page may be gone
    }
    session.on('Page.javascriptDialogOpening', (question) => void reply(question))
    return {
      session,
      close: async () => {
        await browser.send('Target.closeTarget', { targetId }).catch(() => {}) // it may be gone already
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
    const browser = BrowserPipe.start(program, [
      '--headless=new',
      `--user-data-dir=${profile}`,
      '--no-first-run',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-sync',
      '--mute-audio',
      '--deny-permission-prompts',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    ])
    void browser.ended.then(() => (this.browser = undefined))
    await browser.send('Browser.setDownloadBehavior', { behavior: 'deny' })
    // Nobody would see or close what a page opens.
    browser.on('Target.targetCreated', ({ targetInfo: { openerId, targetId } }) => {
      if (openerId) browser.send('Target.closeTarget', { targetId }).catch(() => {}) // it may close itself
    })
    await browser.send('Target.setDiscoverTargets', { discover: true })
    return browser
  }
}

interface CaptureOptions {
  width: number
  height: number
  /** How long to wait after loading, for what the page draws late. */
  waitMs: number
  signal?: AbortSignal
  /** A picture that is larger is taken again at half the size. */
  mostBytes?: number
}

/** A picture of a page, as PNG. */
export async function capturePage(
  pages: HiddenPages,
  url: string,
  options: CaptureOptions,
): Promise<Uint8Array> {
  const { width, height, waitMs, signal, mostBytes = Infinity } = options
  signal?.throwIfAborted()
  const page = await pages.open({ width, height })
  try {
    await load(page.session, url, signal)
    await pause(waitMs, signal)
    for (let deviceScaleFactor = 1; ; deviceScaleFactor /= 2) {
      const metrics = { width, height, deviceScaleFactor, mobile: false }
      await page.session.send('Emulation.setDeviceMetricsOverride', metrics)
      const { data } = await page.session.send('Page.captureScreenshot', { format: 'png' })
      const png = Buffer.from(data, 'base64')
      if (png.length <= mostBytes) return png
    }
  } finally {
    await page.close()
  }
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

function pause(ms: number, signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    const stop = () => {
      clearTimeout(timer)
      reject(signal?.reason)
    }
    const timer = setTimeout(() => {
      signal?.removeEventListener('abort', stop)
      resolve()
    }, ms)
    if (signal?.aborted) stop()
    else signal?.addEventListener('abort', stop, { once: true })
  })
}

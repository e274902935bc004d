import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'
import type { BrowserPipe, PipeSession } from './browserPipe'
import { PAGE_HOST } from './pageServer'
import type { ProxyServer } from '../system/proxy'

const longestStartMs = 5000

/** Functions that a browser offers only to extensions: more windows, the zoom of one window, and the proxy. */
export class BrowserExtension {
  private constructor(private readonly worker: PipeSession) {}

  /**
   * Loads the extension. Loads it again if its worker doesn't respond, which happens on a busy machine while another
   * debugger is connected to the browser.
   */
  static async load(browser: BrowserPipe, folder: string): Promise<BrowserExtension> {
    const path = await writeFiles(folder)
    for (let left = 6; left > 0; left--) {
      const extension = await withTimeout(BrowserExtension.start(browser, path), longestStartMs)
      if (extension !== TIMED_OUT) return extension
    }
    throw new Error('浏览器没有响应，请重新启动 Quorvel')
  }

  private static async start(browser: BrowserPipe, path: string): Promise<BrowserExtension> {
    const started = new Promise<string>((resolve) => {
      browser.on('Target.targetCreated', ({ targetInfo }) => {
        const { type, url, targetId } = targetInfo
        if (type === 'service_worker' && url.endsWith('/quorvelShell.js')) resolve(targetId)
      })
    })
    await browser.send('Extensions.loadUnpacked', { path })
    const worker = await browser.attach(await started)
    await worker.send('Runtime.runIfWaitingForDebugger') // tests start the worker paused
    const extension = new BrowserExtension(worker)
    await extension.silenceBrowser().catch(() => {}) // a company policy may control these settings
    return extension
  }

  /** Disables the browser's offers to save passwords and addresses, which would cover the page. */
  private async silenceBrowser(): Promise<void> {
    await this.run(async (value) => {
      const { passwordSavingEnabled, autofillAddressEnabled, autofillCreditCardEnabled } =
        chrome.privacy.services
      for (const offer of [passwordSavingEnabled, autofillAddressEnabled, autofillCreditCardEnabled])
        await offer.set({ value })
    }, false)
  }

  async openWindow(url: string): Promise<void> {
    await this.run((url) => chrome.windows.create({ type: 'popup', url }), url)
  }

  /** Sets the zoom of a window. With `lasts`, the browser also uses it for all pages of the program in future. */
  async setZoom(windowId: number, factor: number, lasts: boolean): Promise<void> {
    await this.run(
      async ([windowId, factor, lasts]) => {
        for (const tab of await chrome.tabs.query({ windowId })) {
          await chrome.tabs.setZoomSettings(tab.id, { scope: lasts ? 'per-origin' : 'per-tab' })
          const isSet = Math.abs((await chrome.tabs.getZoom(tab.id)) - factor) < 0.01
          if (!isSet) await chrome.tabs.setZoom(tab.id, factor) // a change shows a popup over the page, so avoid it
        }
      },
      [windowId, factor, lasts] as const,
    )
  }

  async setProxy(server: ProxyServer | undefined): Promise<void> {
    const bypassList = ['localhost', '127.0.0.1', '[::1]', PAGE_HOST]
    const value: chrome.ProxyConfig = server
      ? { mode: 'fixed_servers', rules: { singleProxy: server, bypassList } }
      : { mode: 'direct' }
    await this.run((value) => chrome.proxy.settings.set({ value, scope: 'regular' }), value)
  }

  /** Runs a function in the extension. It can only use its argument, nothing else from this file. */
  private async run<Argument>(
    action: (argument: Argument) => Promise<unknown>,
    argument: Argument,
  ): Promise<void> {
    const expression = `(${action.toString()})(${JSON.stringify(argument)}).then(() => {})`
    const { exceptionDetails } = await this.worker.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
    })
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
  }
}

async function writeFiles(folder: string): Promise<string> {
  const manifest = {
    manifest_version: 3,
    name: 'Quorvel',
    version: '1.0',
    permissions: ['privacy', 'proxy', 'tabs'],
    background: { service_worker: 'quorvelShell.js' },
  }
  await mkdir(folder, { recursive: true })
  await writeFile(join(folder, 'manifest.json'), JSON.stringify(manifest))
  await writeFile(join(folder, 'quorvelShell.js'), '')
  return folder
}

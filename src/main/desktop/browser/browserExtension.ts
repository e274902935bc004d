import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { BrowserPipe, PipeSession } from './browserPipe'
import { PAGE_HOST } from './pageServer'
import type { ProxyServer } from '../system/proxy'

/** What only an extension can do in a browser: further windows, the zoom of one window, the proxy, fewer offers. */
export class BrowserExtension {
  private constructor(private readonly worker: PipeSession) {}

  static async load(browser: BrowserPipe, folder: string): Promise<BrowserExtension> {
    const started = new Promise<string>((resolve) => {
      browser.on('Target.targetCreated', ({ targetInfo }) => {
        const { type, url, targetId } = targetInfo
        if (type === 'service_worker' && url.endsWith('/quorvelShell.js')) resolve(targetId)
      })
    })
    await browser.send('Extensions.loadUnpacked', { path: await writeFiles(folder) })
    const worker = await browser.attach(await started)
    await worker.send('Runtime.runIfWaitingForDebugger') // of a test, which looks on
    const extension = new BrowserExtension(worker)
    await extension.silenceBrowser().catch(() => {}) // a company's policy may hold these settings
    return extension
  }

  /** Else the browser offers to keep the password, in a bubble over the page and in a store of its own. */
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

  /** The browser remembers the zoom of an origin, and opens its pages with it. */
  async setZoom(windowId: number, factor: number, lasts: boolean): Promise<void> {
    await this.run(
      async ([windowId, factor, lasts]) => {
        for (const tab of await chrome.tabs.query({ windowId })) {
          await chrome.tabs.setZoomSettings(tab.id, { scope: lasts ? 'per-origin' : 'per-tab' })
          const isSet = Math.abs((await chrome.tabs.getZoom(tab.id)) - factor) < 0.01
          if (!isSet) await chrome.tabs.setZoom(tab.id, factor) // shows a bubble over the page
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

  /** The function runs in the extension: it sees its argument and nothing else. */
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

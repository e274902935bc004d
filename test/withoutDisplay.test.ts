import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launch as openBrowser, type Browser } from 'puppeteer-core'
import { afterEach, expect, test, vi } from 'vitest'
import { findBrowser } from '../src/main/desktop/browser/browser'
import { launch } from './program'
import { register } from './user'

const home = mkdtempSync(join(tmpdir(), 'quorvel-'))
const noDisplay = { DISPLAY: '', WAYLAND_DISPLAY: '', QUORVEL_BROWSER_ARGS: '' }
let program: ReturnType<typeof launch>
let browser: Browser

afterEach(async () => {
  program.child.kill('SIGKILL')
  await browser?.close()
  rmSync(home, { recursive: true, force: true, maxRetries: 20 })
})

test.runIf(process.platform === 'linux')(
  'any browser opens the printed address and can sign in',
  async () => {
    program = launch(home, noDisplay)
    const address = await vi.waitFor(() => /http:\S+/.exec(program.output())![0], 10_000)
    browser = await openBrowser({
      executablePath: findBrowser(),
      args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    })
    const page = await browser.newPage()
    await page.goto(address)
    await register(page)
    expect(page.url()).not.toContain('#') // the key is out of sight
    await page.reload()
    await page.waitForSelector('.app-container')

    // The agent's own commands may start it a second time.
    const second = launch(home, noDisplay)
    await new Promise((ended) => second.child.once('exit', ended))
    expect(second.output()).toContain(`kill ${program.child.pid}`)
    expect(second.output()).not.toContain(address.split('#')[1])

    await page.locator('.menu-title ::-p-text(视图)').click()
    await page.locator('.menu-panel ::-p-text(放大)').click()
    await page.waitForFunction(() => document.documentElement.style.zoom === '1.2')
    const other = browser.waitForTarget((target) => target.url().includes('/opened/'))
    await page.evaluate((path) => hostApi.workspace.openFile(path), join(home, 'data/page-port.json'))
    expect(await (await other).page()).toBeTruthy()

    program.child.kill('SIGTERM')
    await page.locator('::-p-text(连接断开了)').wait()
    program = launch(home, noDisplay)
    await page.locator('::-p-text(已经重新启动)').wait()
    await page.reload()
    await page.locator('::-p-text(已经重新启动)').wait()
    const newAddress = await vi.waitFor(() => /http:\S+/.exec(program.output())![0], 10_000)
    await page.evaluate((address) => (location.href = address), newAddress)
    await page.waitForSelector('.app-container')
  },
)

/*
 * Starts the program without a display, reads the address that it prints, and opens it in a
 * separately launched browser. Home, program and browser are shared variables that tests replace
 * when they restart something, so the final cleanup ends whatever they hold last. The tests of the
 * first group share one page and depend on their order, with the one that ends the program coming
 * last. The second group has its own home and replaces both program and browser to see what was
 * kept on disk.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { launch as openBrowser, type Browser, type Page } from 'puppeteer-core'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { findBrowser } from '../src/main/desktop/browser/browser'
import { ModelService } from './modelService'
import { launch } from './program'
import { chooseMode, connectModel, editorWindow, register } from './user'

const isLinux = process.platform === 'linux'
const noDisplay = { DISPLAY: '', WAYLAND_DISPLAY: '', QUORVEL_BROWSER_ARGS: '' }
let home: string
let program: ReturnType<typeof launch>
let browser: Browser

const makeHome = () => void (home = mkdtempSync(join(tmpdir(), 'quorvel-')))
/**
 * Kills the program before removing its home. The removal is retried because processes that are
 * just ending may still hold or write files there.
 */
const endAll = async () => {
  program.child.kill('SIGKILL')
  await browser?.close()
  rmSync(home, { recursive: true, force: true, maxRetries: 20 })
}

/**
 * While no address is printed, the match is null and reading it throws, which makes waitFor try
 * again for up to 10 seconds. The current program is read on each try, so this also works after a
 * restart.
 */
const printedAddress = () => vi.waitFor(() => /http:\S+/.exec(program.output())![0], 10_000)

/** Opens the address in a new browser without any data. */
async function visit(address: string): Promise<Page> {
  browser = await openBrowser({
    executablePath: findBrowser(),
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
  })
  const page = await browser.newPage()
  await page.goto(address)
  return page
}

describe.runIf(isLinux)('a tab in any browser', () => {
  let page: Page
  let address: string
  beforeAll(async () => {
    makeHome()
    program = launch(home, noDisplay)
    address = await printedAddress()
    page = await visit(address)
    await register(page)
  })
  afterAll(endAll)

  test('hides the key in the printed address, and stays signed in after a reload', async () => {
    // The key is the part after the #. Once it is gone from the address, the reload can only
    // succeed with what the browser has kept.
    expect(page.url()).not.toContain('#')
    await page.reload()
    await page.waitForSelector('.app-container')
  })

  test('cannot be opened by starting the program again, as a command of the agent could do', async () => {
    // Uses the same home as the running program. The second start must end by itself and may name
    // the process to kill, but must not print the key.
    const second = launch(home, noDisplay)
    await new Promise((ended) => second.child.once('exit', ended))
    expect(second.output()).toContain(`kill ${program.child.pid}`)
    expect(second.output()).not.toContain(address.split('#')[1])
  })

  test('zooms, and opens files in another tab', async () => {
    await page.locator('.menu-title ::-p-text(视图)').click()
    await page.locator('.menu-panel ::-p-text(放大)').click()
    await page.waitForFunction(() => document.documentElement.style.zoom === '1.2')
    const opened = browser.waitForTarget((target) => target.url().includes('/opened/'))
    await page.evaluate((path) => hostApi.workspace.openFile(path), join(home, 'data/page-port.json'))
    await (await (await opened).page())?.close()
  })

  test('opens the code editor in a separate tab', async () => {
    await page.evaluate((path) => hostApi.workspace.openEditorWindow(path, 'home'), home)
    const editor = await editorWindow(browser)
    await editor.waitForSelector('.workspace-body')
    expect(editor.url()).not.toContain('#')
    await editor.close()
  })

  test('shows a web page beside the chat, which opens links in new tabs', async () => {
    const site = join(home, 'site.html')
    // Points to the port of the program itself, where something is listening. The path only has to
    // be recognizable.
    const link = `http://127.0.0.1:${new URL(address).port}/further`
    // The link covers the whole page, so a click anywhere in the preview hits it.
    writeFileSync(
      site,
      `<a href="${link}" target="_blank" style="position:fixed;inset:0;background:red"></a>`,
    )
    await page.locator('[aria-label="打开详情面板"]').click()
    await page.locator('.side-panel ::-p-text(预览)').click()
    await page.locator('.preview input').fill(site)
    await page.keyboard.press('Enter')
    // The preview shows the page as an image, so the click has to wait until there is one.
    await page.waitForSelector('.preview-page:not([data-hidden]) img[src]')
    const opened = browser.waitForTarget((target) => target.url() === link)
    await page.locator('.preview textarea').click()
    await (await (await opened).page())?.close()
  })

  test('reports when the program has ended or restarted, and accepts the new address at once', async () => {
    program.child.kill('SIGTERM')
    await page.locator('::-p-text(连接断开了)').wait()
    program = launch(home, noDisplay)
    await page.locator('::-p-text(已经重新启动)').wait()
    // A reload alone must not be enough: the browser still has only what it got from the ended
    // program.
    await page.reload()
    await page.locator('::-p-text(已经重新启动)').wait()
    // If just the part after the # differs, the browser does not load the page again, so the page
    // itself has to notice the new key.
    await page.evaluate((address) => (location.href = address), await printedAddress())
    await page.waitForSelector('.app-container')
  })
})

describe.runIf(isLinux)('another browser', () => {
  beforeAll(makeHome)
  afterAll(endAll)

  test('shows the latest messages and settings after the program was killed', async () => {
    const models = await ModelService.start()
    models.play([{ text: '我在听。', stall: true }])
    const environment = { ...noDisplay, DISPLAY: ':987', ...models.environment } // a display that no longer exists
    program = launch(home, environment)
    const page = await visit(await printedAddress())
    await register(page)
    await connectModel(page)
    await chooseMode(page, '对话')
    await page.locator('.composer textarea').fill('记住这句话')
    await page.keyboard.press('Enter')
    await page.waitForSelector('.row-said')
    // SIGKILL cannot be handled, so the program gets no chance to save on the way out. What the
    // next browser shows must have been written before.
    program.child.kill('SIGKILL')
    await browser.close()

    program = launch(home, environment)
    // This browser starts with an empty profile, so the message and the model name can only come
    // from the program's home.
    const other = await visit(await printedAddress())
    await other.locator('.sidebar ::-p-text(记住这句话)').click()
    await other.waitForSelector('.row-said::-p-text(记住这句话)')
    await other.waitForSelector('::-p-text(重新回答)')
    expect(await other.$eval('.composer-model', ({ textContent }) => textContent)).toBe('scripted')
    await models.stop()
  })
})

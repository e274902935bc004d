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

    const second = launch(home, noDisplay)
    await new Promise((ended) => second.child.once('exit', ended))
    expect(second.output()).toContain(address)
  },
)

/*
 * Runs the real program once and drives its page, dialogs and menu through the browser. The tests
 * share this program and run in order: those before the menu test need the page signed out, the
 * menu test registers, and those after it work signed in. Zoom, recent folders and files in the
 * home folder also carry over from one test to the next.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Program } from './program'
import { register, reload } from './user'

/**
 * Serves two purposes: it comes first on the program's PATH, and a later test types it as the path
 * of an existing folder.
 */
const folder = mkdtempSync(join(tmpdir(), 'opened-'))
const opened = join(folder, 'addresses')
let program: Program

beforeAll(async () => {
  // Stands in for the system's link opener and appends its arguments to a file, so a test can read
  // which address was opened. Mode 0o755 makes it executable, without which the PATH lookup would
  // pass over it.
  writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\necho "$@" >> ${opened}\n`, { mode: 0o755 })
  program = await Program.start({ environment: { PATH: folder + delimiter + process.env.PATH } })
})
afterAll(() => program.discard())

test('a frame that fails to load is reported once', async () => {
  const failures = await program.page.evaluate(async () => {
    const failures: string[] = []
    hostApi.window.onFrameFailed(({ url }) => failures.push(url))
    const frame = document.createElement('iframe')
    frame.src = 'http://127.0.0.1:1/'
    document.body.append(frame)
    // Waits for the first report, then 300 ms more, so that a second report for the same frame
    // would land in the list and fail the comparison.
    while (failures.length === 0) await new Promise((resolve) => setTimeout(resolve, 50))
    await new Promise((resolve) => setTimeout(resolve, 300))
    return failures
  })
  expect(failures).toEqual(['http://127.0.0.1:1/'])
})

test.runIf(process.platform === 'linux')('a link that leaves the page opens outside', async () => {
  await program.page.evaluate(() => {
    const link = document.createElement('a')
    link.href = 'https://example.com/link'
    document.body.append(link)
    link.click()
  })
  // Gives false until the script has run for the first time, so the poll goes on instead of
  // failing on a file that does not exist.
  const address = () => existsSync(opened) && readFileSync(opened, 'utf8')
  await expect.poll(address).toBe('https://example.com/link\n')
  expect(program.page.url()).toBe('http://quorvel.localhost/')
})

test('the history does not lead back to the initial empty page', async () => {
  const session = await program.page.createCDPSession()
  expect((await session.send('Page.getNavigationHistory')).entries).toHaveLength(1)
})

test('before signing in, the menu enables only entries that work', async () => {
  const { page } = program
  // Reads the buttons from the document whether or not their panel is visible, so no menu has to
  // be opened first.
  const offered = () =>
    page.$$eval('.menu-panel button:enabled', (entries) => entries.map(({ textContent }) => textContent))
  expect(await offered()).not.toContainEqual(expect.stringMatching(/新建对话|打开文件夹|设置|侧边栏/))
  await register(page)
  await page.waitForSelector('.menu-panel button:enabled ::-p-text(新建对话)')
})

test('the menu can be used with the mouse, and sends the chosen command to the page', async () => {
  const { page } = program
  await page.evaluate(() => {
    // Puts the action into the title, where a function waiting in the page can see it.
    hostApi.menu.onAction((action) => (document.title = action))
  })
  await page.locator('.menu-title ::-p-text(视图)').click()
  await page.locator('.menu-panel ::-p-text(侧边栏)').click()
  await page.waitForFunction(() => document.title === 'window:toggle-sidebar')
})

test('a click on the menu works even if the menu is redrawn before the mouse button is released', async () => {
  const { page } = program
  const title = (await page.waitForSelector('.menu-title::-p-text(帮助)'))!
  await title.hover()
  await page.mouse.down()
  await page.evaluate(async () => {
    // Listens before changing the state, so the redraw cannot be missed. The mouse is still held
    // down here, so press and release fall on different renderings of the menu.
    const redrawn = new Promise((done) => hostApi.desktop.onMenu(done))
    await hostApi.menu.updateState({ isDebugging: false })
    await redrawn
  })
  await page.mouse.up()
  await page.waitForSelector('.menu-panel:not([hidden]) button')
  // Closes the opened panel, so it does not stay over the page for the next test.
  await page.keyboard.press('Escape')
})

test('the menu’s shortcuts zoom the window, and interface settings are kept', async () => {
  const { page } = program
  // Each zoom level multiplies by 1.2: level -1 gives 1 / 1.2, about 0.833, and two presses of
  // Control and = lead through level 0 to level 1, which is 1.2. The tolerance absorbs rounding in
  // the ratio.
  const zoomIs = (zoom: number) =>
    page.waitForFunction((zoom) => Math.abs(devicePixelRatio - zoom) < 0.01, {}, zoom)
  await page.evaluate(() => hostApi.window.setZoom(-1))
  await zoomIs(1 / 1.2)
  await page.keyboard.down('Control')
  await page.keyboard.press('=')
  await page.keyboard.press('=')
  await page.keyboard.up('Control')
  await zoomIs(1.2)
  await reload(page)
  await zoomIs(1)
})

test('a typed folder path is opened if it exists', async () => {
  const { page, home } = program
  await page.keyboard.down('Control')
  await page.keyboard.press('o')
  await page.keyboard.up('Control')
  const open = page.locator('.host-dialog .primary')
  await page.locator('.host-dialog [aria-label="位置"]').fill(join(home, 'missing'))
  await open.click()
  // The dialog must stay open after this message, because the next step types the second path into
  // it.
  await page.locator('.host-dialog ::-p-text(文件夹不存在)').wait()
  await page.locator('.host-dialog [aria-label="位置"]').fill(folder)
  await open.click()
  await page.waitForFunction(
    async (path) => (await hostApi.workspace.getRecent())[0]?.path === path,
    {},
    folder,
  )
})

test('a save dialog survives a reload of the page, and asks before replacing a file', async () => {
  const { page, home } = program
  // The test types no path, so this has to be the one that the dialog suggests by itself.
  const file = join(home, 'Documents/untitled.txt')
  mkdirSync(join(home, 'Documents'), { recursive: true })
  writeFileSync(file, 'old')
  // Discarding the promise lets evaluate return at once. Awaiting it would block here, since the
  // call is not settled until the dialog is answered.
  await page.evaluate(() => void hostApi.file.saveAs('new').catch(() => {})) // the reload cancels the call
  await page.waitForSelector('.host-dialog')
  await reload(page)
  const save = page.locator('.host-dialog .primary')
  // The first click may only bring up the warning, which the unchanged content below proves. The
  // second click confirms and writes.
  await save.click()
  await page.locator('.host-dialog ::-p-text(已有同名文件)').wait()
  expect(readFileSync(file, 'utf8')).toBe('old')
  await save.click()
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('new')
})

/*
 * Checks tabs, split panes, navigation history, menus and focus of the editor with one page and a
 * few small files. The tests run in order on shared state: tabs, cursor and unsaved edits carry
 * over, and auto-save is off, so edited files stay unsaved and closing them asks. Actions go
 * through key presses and clicks, and `shows` then polls the text of the panes until it fits.
 */
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { beforeAll, expect, test } from 'vitest'
import { folder, page, startChat } from '../startChat'
import { chooseInMenu, openFile, openInEditor, pressKeys, showEditor } from '../user'

startChat({ isConnected: false })

/**
 * Row n stands in line n, and there are too many rows to be shown at once, so a visible row tells
 * the scroll position.
 */
const rows = Array.from({ length: 200 }, (_, row) => `export const Row${row + 1} = () => <b>{${row + 1}}</b>`)
const pixel =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='
const files = {
  'Cart.tsx': `${rows.join('\n')}\n`,
  'names.txt': "hello WORLD o'neil\nsecond\n",
  'config.jsonc': '{\n  // 价格\n  "tax": 0.13,\n}\n',
  'logo.png': Buffer.from(pixel, 'base64'),
}

beforeAll(async () => {
  for (const [name, content] of Object.entries(files)) writeFileSync(join(folder, name), content)
  await page.evaluate(() => localStorage.setItem('editor.autoSave', '0'))
  await openInEditor(page, folder)
  // logo.png is opened last, so it is the active tab when the first test starts, and Ctrl+Tab
  // wraps round to Cart.tsx.
  for (const name of Object.keys(files)) await openFile(page, name)
})

const keys = (...keys: KeyInput[]) => pressKeys(page, ...keys)
const tab = (name: string) => page.locator(`.editor-tab ::-p-text(${name})`)
const isActive = (name: string) => page.waitForSelector(`.editor-tab[data-active] ::-p-text(${name})`)
/**
 * The mark of unsaved text is removed, so names compare equal whether or not a file was edited.
 */
const tabNames = () =>
  page.$$eval('.editor-tab', (tabs) => tabs.map((tab) => tab.textContent.replace('●', '')))

/** Returns the visible lines of each pane. */
const texts = () =>
  page.$$eval('.editor-text .view-lines', (panes) =>
    panes.map((pane) => (pane as HTMLElement).innerText.replaceAll('\u00a0', ' ')),
  )
/**
 * The two arrays must be equally long, so the number of arguments also asserts the number of
 * panes.
 */
const shows = (...parts: string[]) =>
  expect.poll(texts).toEqual(parts.map((part) => expect.stringContaining(part)))

test('an image tab covers the editor, and Ctrl+Tab cycles through the tabs', async () => {
  await page.waitForSelector('.editor-picture img[alt="logo.png"]')
  await keys('Control', 'Tab')
  await isActive('Cart.tsx')
  await page.waitForSelector('.editor-picture', { hidden: true })
  await shows('export const Row1 =')
  const colours = await page.$$eval('.view-line:first-child span span', (words) =>
    words.map((word) => getComputedStyle(word).color),
  )
  // Text without highlighting would not have this many colours in one line.
  expect(new Set(colours).size).toBeGreaterThan(2)
  await keys('Control', 'Shift', 'Tab')
  await isActive('logo.png')
})

test('each tab keeps its scroll position, also when going back', async () => {
  await tab('Cart.tsx').click()
  await keys('Control', 'g')
  await page.keyboard.type('150\n')
  await shows('Row150')
  await tab('names.txt').click()
  await shows('second')
  await tab('Cart.tsx').click()
  await shows('Row150')
  await keys('Control', 'Home')
  // The trailing space keeps this from matching Row10 or Row150.
  await shows('Row1 ')
  await chooseInMenu(page, '转到', '后退')
  await shows('Row150')
  await keys('Alt', 'ArrowLeft')
  await isActive('names.txt')
  await chooseInMenu(page, '转到', '前进')
  await isActive('Cart.tsx')

  await tab('logo.png').click()
  await page.waitForSelector('.editor-picture')
  await chooseInMenu(page, '转到', '后退')
  await isActive('Cart.tsx')
})

test('the find bar keeps the focus while it changes the text', async () => {
  await keys('Control', 'Home')
  await keys('Control', 'h')
  await page.keyboard.type('<b>')
  await keys('Tab')
  // Each line break is an Enter in the replacement field and replaces one hit, here in rows 1 to
  // 3. If the focus moved to the text after the first one, the other breaks would be typed there
  // and the count of 3 would not be reached.
  await page.keyboard.type('<i>\n\n\n')
  await shows('<i>{3}')
  expect((await texts()).join().match(/<i>/g)).toHaveLength(3)
  await keys('Escape')
})

test('the menu changes the selection in the last used pane, and both panes show it', async () => {
  await tab('names.txt').click()
  await chooseInMenu(page, '视图', '左右拆分')
  await shows('hello', 'hello')
  // Clicking its tab makes the second pane the last used one. The menu commands below must act on
  // it, although opening a menu means clicking outside the pane.
  await page.locator('.editor-pane:last-child .editor-tab[data-active] [role="tab"]').click()
  await keys('Control', 'Home')
  await chooseInMenu(page, '选择', '选择当前行')
  await chooseInMenu(page, '选择', '转换为首字母大写')
  await shows("Hello World O'Neil", "Hello World O'Neil")
  await chooseInMenu(page, '编辑', '查找')
  await page.waitForSelector('.editor-pane:last-child .find-widget.visible')
  await keys('Escape')
  await keys('Control', 'f')
  await page.keyboard.type('second') // goes into the input box at once, not into the text
  await chooseInMenu(page, '视图', '单栏')
  await shows("Hello World O'Neil")
  await page.keyboard.type('接着写') // goes into the remaining pane
  await shows('接着写')
  // The file itself contains `second` once; a search text that ended up in the pane would make it
  // two.
  expect((await texts()).join().match(/second/g)).toHaveLength(1)
})

test('selected code can be sent to the chat', async () => {
  await tab('config.jsonc').click()
  await page.locator('.view-line ::-p-text(tax)').click({ button: 'right' })
  await page.locator('::-p-aria(添加到 AI 对话)').click()
  await page.waitForSelector('.chat ::-p-text(config.jsonc:3)')
  await showEditor(page)
  await page.locator('.view-line ::-p-text(tax)').click()
  await keys('Control', 'a')
  await keys('Control', '`') // no terminal opens on its own in an untrusted folder
  await page.waitForFunction(() => document.querySelector('.xterm-rows')?.textContent.trim()) // the shell's prompt
  await page.locator('.sidebar ::-p-text(新增任务)').click()
  for (const [part, attached] of Object.entries({ 代码片段: 'config.jsonc:1-5', 终端输出: '终端输出.txt' })) {
    await page.locator('[aria-label="引用上下文"]').click()
    await page.locator(`::-p-text(${part})`).click()
    await page.waitForSelector(`.attachment-chip ::-p-text(${attached})`)
  }
  await showEditor(page)
})

test('tabs can be closed with the mouse wheel button and with their menu', async () => {
  await tab('logo.png').click({ button: 'middle' })
  await expect.poll(tabNames).toEqual(['Cart.tsx', 'names.txt', 'config.jsonc'])
  await isActive('config.jsonc')
  await tab('Cart.tsx').click({ button: 'right' })
  await page.locator('.popup-menu ::-p-text(关闭右侧)').click()
  await page.waitForSelector('dialog ::-p-text(不保存)')
  await keys('Control', 'n') // has no effect while a dialog is open
  await page.locator('dialog ::-p-text(不保存)').click()
  // A new text would be listed here, too, if Ctrl+N had worked behind the dialog.
  await expect.poll(tabNames).toEqual(['Cart.tsx'])
})

test('going back reopens a closed file at its position, and going forward still works', async () => {
  await keys('Control', 'g')
  await page.keyboard.type('150\n')
  await openFile(page, 'names.txt')
  await tab('Cart.tsx').click({ button: 'middle' })
  // Cart.tsx still has the three unsaved replacements, so closing it asks. Going back then reads
  // it from the disk again, which is why the second close below needs no answer.
  await page.locator('dialog ::-p-text(不保存)').click()
  await expect.poll(tabNames).toEqual(['names.txt'])
  await chooseInMenu(page, '转到', '后退')
  await shows('Row150')
  await chooseInMenu(page, '转到', '前进')
  await isActive('names.txt')
  await tab('Cart.tsx').click({ button: 'middle' })
  await expect.poll(tabNames).toEqual(['names.txt'])
  await keys('Control', 'Shift', 't')
  await isActive('Cart.tsx')
  await tab('names.txt').click()
})

test('the command palette offers all editor commands', async () => {
  await page.locator('.view-line').click()
  await keys('Control', 'a')
  await keys('F1')
  await page.waitForSelector('.palette input:focus')
  await page.keyboard.type('转换为大写\n')
  await shows("HELLO WORLD O'NEIL")
})

test('a view that was opened with a shortcut takes the focus, and closing the terminal returns it', async () => {
  await page.locator('.view-line').click()
  const text = '.editor-text .native-edit-context:focus'
  // The order matters: the same shortcut first opens the terminal and then closes it, and the
  // second press must hand the focus back to the text.
  for (const [key, focused] of [
    [['Control', '`'], '.terminal-view textarea:focus'],
    [['Control', '`'], text],
    [['Control', 'Shift', 'e'], '.explorer [role="tree"]:focus'],
  ] as [KeyInput[], string][]) {
    await keys(...key)
    await page.waitForSelector(focused)
  }
})

test('without a selection, the word at the cursor is capitalised; the palette contains the menu commands', async () => {
  writeFileSync(join(folder, 'title.txt'), 'the brown fox')
  await openFile(page, 'title.txt')
  await page.locator('.view-line').click()
  await keys('Control', 'Home')
  // With the cursor at the start and nothing selected, `the` changes, while `brown` and `fox` stay
  // as they are.
  await chooseInMenu(page, '选择', '转换为首字母大写')
  await shows('The brown fox')
  await keys('F1')
  await page.waitForSelector('.palette input:focus')
  await page.keyboard.type('设置\n')
  await page.waitForSelector('dialog ::-p-text(账户管理)')
  await page.keyboard.press('Escape')
  await page.waitForSelector('dialog', { hidden: true })
})

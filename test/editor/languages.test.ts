/*
 * Drives the editor in a browser page to check what it offers for a small TypeScript project:
 * problems, completion, definitions, renaming, symbols and formatting. The tests form one session
 * and must run in order, because a test starts with the tabs, cursor and unsaved text that the one
 * before it left behind. Several tests end by opening main.ts again for the next one. Auto-save is
 * off, so the text on the screen, read with `lines`, can differ from the text on the disk, read
 * with `read`.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { beforeAll, expect, test } from 'vitest'
import { folder, page, startChat } from '../startChat'
import { chooseInMenu, openInEditor, pressKeys } from '../user'

startChat({ isConnected: false })

const files = {
  'tsconfig.json':
    '{ "compilerOptions": { "strict": true, "types": [] }, "include": ["src", "../outside.ts"] }',
  'src/order.ts': `export interface Order {
  price: number
  amount: number
}

export const total = (order: Order) => order.price * order.amount
`,
  'src/main.ts': `import { total, type Order } from './order'

const o: Order = { price: 1, amount: 2 }
export const sum = total(o)
`,
  'src/closed.ts': `import { total } from './order'
export const none = total({ price: 0, amount: 0 })
`,
  '../outside.ts': "export { total } from './shop/src/order'\n",
}
const read = (name: string) => readFileSync(join(folder, name), 'utf8')

beforeAll(async () => {
  mkdirSync(join(folder, 'src'))
  for (const [name, text] of Object.entries(files)) writeFileSync(join(folder, name), text)
  await page.evaluate(() => localStorage.setItem('editor.autoSave', '0'))
  await openInEditor(page, folder)
})

const keys = (...keys: KeyInput[]) => pressKeys(page, ...keys)
const shown = (selector: string) => page.waitForSelector(selector, { visible: true })
const gone = (selector: string) => page.waitForSelector(selector, { hidden: true })
/**
 * Monaco renders spaces as no-break spaces, so they are turned back before a line is compared with
 * source text.
 */
const lines = () =>
  page.$$eval('.editor-text .view-line', (lines) =>
    lines.map(({ textContent }) => textContent.replaceAll('\u00a0', ' ')),
  )

async function openFile(name: string): Promise<void> {
  await keys('Control', 'p')
  await shown('.palette input:focus')
  await page.keyboard.type(name)
  await page.locator(`.palette [role="option"]::-p-text(${name})`).click()
  await shown(`.editor-tab[data-active] ::-p-text(${name})`)
}

async function typeAtEnd(text: string): Promise<void> {
  await page.locator('.editor-text').click()
  await keys('Control', 'End')
  await page.keyboard.type(text)
}

/** Moves the cursor to a position. */
async function goTo(line: number, column: number): Promise<void> {
  await keys('Control', 'Home')
  // Counting starts at 1, as in the status bar: goTo(4, 20) presses ArrowDown 3 times and
  // ArrowRight 19 times.
  for (let at = 1; at < line; at++) await keys('ArrowDown')
  for (let at = 1; at < column; at++) await keys('ArrowRight')
}

/** Renames the symbol at the cursor without waiting for the input box first. */
async function rename(name: string): Promise<void> {
  await keys('F2')
  // Typing starts right after F2, so the poll below fails if a letter is lost or lands in the text
  // before the box has the focus.
  await page.keyboard.type(name)
  await shown('.rename-box input:focus')
  await expect
    .poll(() => page.$eval('.rename-input', (input) => (input as HTMLInputElement).value))
    .toBe(name)
  await keys('Enter')
}

test('no language server reads an unknown folder before the user trusts it', async () => {
  await openFile('main.ts')
  await typeAtEnd('sum.none')
  await page.locator('.status-problems').click()
  await page.locator('.problems button::-p-text(信任此文件夹)').click()
  await shown('.problem ::-p-text(上不存在属性“none”)')
})

test('a problem is shown with the current name of its file', async () => {
  await page.locator('.tree-row ::-p-text(src)').click()
  // The second round gives the file its old name back, which the later tests rely on.
  for (const name of ['first.ts', 'main.ts']) {
    await page.locator('.tree-row[aria-current]').click()
    await keys('F2')
    await page.locator('.name-field').fill(name)
    await keys('Enter')
    await shown(`.editor-tab[data-active] ::-p-text(${name})`)
    await shown(`.problem ::-p-text(${name})`)
    await page.locator('.editor-text').click()
    await keys('F8')
    await shown(`.peekview-title ::-p-text(${name})`)
    await keys('Escape')
  }
})

test('an error disappears with its cause, and an object offers its own members', async () => {
  await typeAtEnd('')
  // Removes the eight characters typed by the first test; the empty typeAtEnd has merely put the
  // cursor behind them.
  for (let letters = 0; letters < 'sum.none'.length; letters++) await keys('Backspace')
  await gone('.problem')
  await page.keyboard.type('o.')
  await shown('.suggest-widget.visible .monaco-list-row')
  const offered = await page.$$eval('.suggest-widget .monaco-list-row .label-name', (names) =>
    names.map(({ textContent }) => textContent),
  )
  // Exact equality also rules out suggestions from elsewhere. Enter then accepts the first entry,
  // `amount`.
  expect(offered).toEqual(['amount', 'price'])
  await keys('Enter')
  await expect.poll(lines).toContain('o.amount')
})

test('a definition opens in its own tab at its position, and renaming changes open, hidden and closed files', async () => {
  await goTo(4, 20)
  await keys('F12')
  await shown('.editor-tab[data-active] ::-p-text(order.ts)')
  await shown('.status-bar ::-p-text(Ln 6, Col 14)')
  await rename('toPay')
  await shown('.app-toast ::-p-text(未能更改: outside.ts)') // only files in the opened folder are changed
  const renamed = files['src/closed.ts'].replaceAll('total', 'toPay')
  // closed.ts has no tab, so its change has to reach the disk directly, while main.ts changes in
  // its tab and stays unsaved.
  await expect.poll(() => read('src/closed.ts')).toBe(renamed)
  expect(await lines()).toContain('export const toPay = (order: Order) => order.price * order.amount')
  await openFile('main.ts')
  expect(await lines()).toContain('export const sum = toPay(o)')
  expect(read('src/main.ts')).toBe(files['src/main.ts']) // changed, but not saved yet
  expect(read('../outside.ts')).toBe(files['../outside.ts'])
})

test('undoing and redoing a renaming in one file does so in all of them', async () => {
  await page.locator('.editor-text').click()
  await keys('Control', 'z')
  // Undo is pressed in main.ts and redo in order.ts, yet closed.ts on the disk must follow both
  // times.
  await expect.poll(() => read('src/closed.ts')).toBe(files['src/closed.ts'])
  await openFile('order.ts')
  expect(await lines()).toContain('export const total = (order: Order) => order.price * order.amount')
  await keys('Control', 'Shift', 'z')
  await expect.poll(() => read('src/closed.ts')).toContain('toPay(')
  await openFile('main.ts')
  expect(await lines()).toContain('export const sum = toPay(o)')
})

test('an imported name can be renamed where it is used', async () => {
  // Column 25 lies inside `Order`, which still spans columns 22 to 26 because `total` and `toPay`
  // are equally long.
  await goTo(1, 25)
  await rename('Purchase')
  await expect.poll(lines).toContain("import { toPay, type Purchase } from './order'")
  await openFile('order.ts')
  expect(await lines()).toContain('export interface Purchase {')
  await openFile('main.ts')
})

test('the editor goes from a value to its type, and from a name to its declaration', async () => {
  await goTo(3, 7)
  await chooseInMenu(page, '转到', '类型定义')
  await shown('.editor-tab[data-active] ::-p-text(order.ts)')
  await shown('.status-bar ::-p-text(Ln 1, Col 18)')
  await openFile('main.ts')
  await goTo(4, 20)
  await chooseInMenu(page, '转到', '声明')
  await shown('.status-bar ::-p-text(Ln 6, Col 14)')
  await openFile('main.ts')
})

test('a symbol of any file in the folder is found by its name', async () => {
  await chooseInMenu(page, '转到', '工作区中的符号…')
  await shown('.palette input:focus')
  await page.keyboard.type('none')
  await shown('.palette [role="option"]::-p-text(src/closed.ts:2)')
  await keys('Enter')
  await shown('.editor-tab[data-active] ::-p-text(closed.ts)')
  await shown('.status-bar ::-p-text(Ln 2, Col 14)')
  await openFile('main.ts')
})

test('a text can be formatted', async () => {
  await typeAtEnd('\nif(sum){o.price=1}')
  await keys('Shift', 'Alt', 'f')
  await expect.poll(lines).toContain('if (sum) { o.price = 1 }')
})

test('the path above the text opens neighbouring files', async () => {
  await page.locator('.breadcrumbs button::-p-text(src)').click()
  await page.locator('.breadcrumbs-menu ::-p-text(tsconfig.json)').click()
  await shown('.editor-tab[data-active] ::-p-text(tsconfig.json)')
})

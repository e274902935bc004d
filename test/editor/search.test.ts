/*
 * Checks the file palette and the search through a whole folder, including replacing, with one
 * page and about 300 files. The tests run in order and build on each other's files, tabs and
 * search text. Changes made on the disk with `write` and text typed in the editor must both appear
 * in the results, so most checks wait for a row or a line to turn up.
 */
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import type { KeyInput } from 'puppeteer-core'
import { beforeAll, expect, test } from 'vitest'
import { folder, page, startChat } from '../startChat'
import { openInEditor, pressKeys } from '../user'

startChat({ isConnected: false })

const deep = 'shop/src/main/java/com/example/shop/order'
const write = (path: string, text: string) => {
  // Missing folders are created on the way, so a test can write into a folder that is new or was
  // just deleted.
  mkdirSync(dirname(join(folder, path)), { recursive: true })
  writeFileSync(join(folder, path), text)
}
const read = (path: string) => readFileSync(join(folder, path), 'utf8')

const press = (...keys: KeyInput[]) => pressKeys(page, ...keys)
const shown = (selector: string) => page.waitForSelector(selector, { visible: true })
async function openPalette(...keys: KeyInput[]): Promise<void> {
  await press('Control', ...keys)
  await shown('.palette')
}
async function openSearch(key: KeyInput): Promise<void> {
  await press('Control', 'Shift', key)
  await shown('.search input:focus')
}
const hits = () => page.$$eval('.search-row', (rows) => rows.map((row) => row.textContent))

beforeAll(async () => {
  // These 300 similar names crowd the list, so the wanted class has to be picked out by the typed
  // letters.
  for (let at = 0; at < 300; at++) write(`${deep}/OrderItem${at}.java`, `class OrderItem${at} {}\n`)
  write(`${deep}/OrderItemService.java`, 'package shop;\n\nclass OrderItemService {\n  int total;\n}\n')
  write('notes.md', 'total\r\nTotal 总计\r\n')
  await openInEditor(page, folder)
})

test('a class in a deep package is found by some letters of its name, and opened at a line', async () => {
  await openPalette('p')
  await page.keyboard.type('ordserv:3')
  await press('Enter') // before any result has arrived
  await shown('.editor-tab[data-active] ::-p-text(OrderItemService.java)')
  await shown('.status-bar ::-p-text(Ln 3)')
})

test('a file is opened by Enter even if its folder has not been read yet', async () => {
  await page.evaluate(() => {
    const { workspace } = hostApi
    let calls = 0
    // The first 12 calls return nothing and claim that the folder is still being read; from the
    // 13th on, the real function answers. Enter therefore has to be remembered until the file
    // turns up.
    const findFiles: typeof workspace.findFiles = async (...query) =>
      ++calls <= 12 ? { files: [], isReading: true } : workspace.findFiles(...query)
    // Other members are still read from the object behind the proxy. The page is not reloaded
    // afterwards, so the replacement stays in place for the later tests and just passes calls on
    // once the 12 are used up.
    const slow = new Proxy(workspace, {
      get: (api, name) => (name === 'findFiles' ? findFiles : Reflect.get(api, name)),
    })
    const changed = new Proxy(hostApi, {
      get: (api, name) => (name === 'workspace' ? slow : Reflect.get(api, name)),
    })
    Object.assign(globalThis, { hostApi: changed })
  })
  await openPalette('p')
  await page.keyboard.type('notes')
  await press('Enter')
  await shown('.editor-tab[data-active] ::-p-text(notes.md)')
})

test('the palette runs commands, switches to them with ">", and closes with its shortcuts', async () => {
  await openPalette('p')
  await page.keyboard.type('>隐藏')
  await shown('.palette [role="option"]::-p-text(隐藏侧栏)')
  await press('Enter')
  await page.waitForSelector('.workspace-side', { hidden: true })
  await openPalette('Shift', 'p')
  await shown('.palette [role="option"]::-p-text(显示侧栏)')
  await press('Control', 'Shift', 'p')
  await page.waitForSelector('.palette', { hidden: true })
})

test('a hit opens at its position, and the selection becomes the next search text', async () => {
  await openSearch('f')
  await page.keyboard.type('int total')
  await page.locator('.search-row[data-kind="hit"]::-p-text(int total)').click()
  await shown('.status-bar ::-p-text(Ln 4)')
  await openSearch('f')
  expect(await page.$eval('.search input', ({ value }) => value)).toBe('int total')
})

test('hits move with their lines when a file changes', async () => {
  write(
    `${deep}/OrderItemService.java`,
    'package shop;\n\n// new\nclass OrderItemService {\n  int total;\n}\n',
  )
  // A row's text is the line number followed by the line, so `4int total` has to become `5int
  // total` when a line is inserted above it.
  await shown('.search-row[data-kind="hit"]::-p-text(5int total)')
  await page.locator('.search input').click()
  // The first ArrowDown reaches the row of the file, the second one its hit.
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter'] as const) await press(key)
  await shown('.status-bar ::-p-text(Ln 5)')
})

test('replacing changes all listed hits and nothing else, and open files show it', async () => {
  await openSearch('h')
  await press('Control', 'a')
  await page.keyboard.type('total')
  // Two rows for files and three for hits make 5. `notes.md2` is a name followed by its number of
  // hits, and `Total` counts because case is ignored.
  await page.waitForFunction(() => document.querySelectorAll('.search-row').length === 5)
  expect(await hits()).toEqual(['notes.md2', '1total', '2Total 总计', expect.any(String), '5int total;'])
  // String.replace would read `$&` as the match and produce `totalsum`. The text has to be
  // inserted literally, and the \r\n line ends must survive.
  await page.locator('.search [aria-label="替换"]').fill('$&sum')
  await press('Enter')
  await shown('.dialog ::-p-text(2 个文件中的 3 处“total”将被替换为“$&sum”)')
  await page.locator('.dialog footer [data-kind="primary"]').click()
  await shown('.app-toast ::-p-text(✅ 已替换 2 个文件)')
  expect(read('notes.md')).toBe('$&sum\r\n$&sum 总计\r\n')
  await shown('.view-lines ::-p-text($&sum;)')
  await shown('.search ::-p-text(未找到匹配结果)')
  await page.locator('[aria-label="撤销上次替换"]').click()
  await shown('.search-row[data-kind="hit"]::-p-text(Total 总计)')
  await shown('.view-lines ::-p-text(total;)')
})

test('text that was just typed is found', async () => {
  await openPalette('p')
  await page.keyboard.type('notes.md')
  await press('Enter')
  await shown('.editor-tab[data-active] ::-p-text(notes.md)')
  await page.keyboard.type('brandnew ')
  await openSearch('f')
  await page.keyboard.type('brandnew')
  await shown('.search-row[data-kind="hit"]::-p-text(1brandnew total)')
  await page.locator('.monaco-editor .view-lines').click()
  await press('Control', 'Home')
  await press('Enter')
  await shown('.search-row[data-kind="hit"]::-p-text(2brandnew total)') // before it is saved
})

test('a regular expression that takes too long is cancelled, and the next search works at once', async () => {
  // 60 letters can be split into groups in 2^59 ways, and without a `b` a backtracking engine goes
  // through them before it gives up, so this search would not end by itself in any useful time.
  write('trap.txt', `${'a'.repeat(60)}!\n`)
  await page.locator('.search-more').click()
  await page.locator('[aria-label="使用正则表达式"]').click()
  await page.locator('.search [aria-label="搜索"]').fill('(a+)+b')
  await shown('.search .spinner')
  await page.locator('.search [aria-label="搜索"]').fill('总.$')
  await shown('.search-row[data-kind="hit"]::-p-text(总计)')
})

test('a generated file is found by its folder, and updated after each build', async () => {
  write('dist/web/app.js', 'let first')
  await openPalette('p')
  await page.keyboard.type('dist/app')
  await shown('.palette [role="option"]::-p-text(app.js)')
  await press('Enter')
  await shown('.monaco-editor .view-lines ::-p-text(first)')
  // Here the file vanishes and returns while its tab is open; the write after that overwrites it
  // in place. The tab has to follow both.
  rmSync(join(folder, 'dist'), { recursive: true })
  write('dist/web/app.js', 'let second')
  await shown('.monaco-editor .view-lines ::-p-text(second)')
  write('dist/web/app.js', 'let third')
  await shown('.monaco-editor .view-lines ::-p-text(third)')
})

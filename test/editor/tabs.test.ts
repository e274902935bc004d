/*
 * Checks that typed text survives a kill, a closed window, another program writing the same file
 * and a change of folder, and that discarded text is not written. The tests run in order on one
 * folder, so file contents and open tabs carry over from one to the next. Results are read in
 * three places: the tabs of the page, the files on the disk and the unsaved texts kept in the
 * program's database. Auto-save starts switched off and is on from the test about discarded text
 * onwards.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { beforeAll, expect, test } from 'vitest'
import { folder, page, program, restart, startChat } from '../startChat'
import {
  chooseInMenu,
  choosePlace,
  editorWindow,
  openFile,
  openInEditor,
  pressKeys,
  refuseTrust,
  reload,
  showEditor,
} from '../user'

const long = '一行文字 and some words\n'.repeat(60_000) // 2 MB
startChat({ isConnected: false, folderName: 'notes' })
// `write` and the other arrow helpers are constants at the end of the module. They work here
// because this callback runs after the module has been evaluated; a call at the top level would
// throw.
beforeAll(async () => {
  write('list.md', '# List\n')
  write('long.txt', long)
  write('other.md', 'one\n')
  write('plan.md', 'plan\n')
  await page.evaluate(() => localStorage.setItem('editor.autoSave', '0'))
  await openInEditor(page, folder)
})

test('unsaved text survives a kill: in two files, one of them 2 MB, and in a text without a file', async () => {
  await openFile(page, 'list.md')
  await typeAtEnd('milk 牛奶')
  await openFile(page, 'long.txt')
  await typeAtEnd('the last word')
  await beginText()
  await typeAtEnd('not yet saved 🥛')
  // A kill leaves no time for storing anything, so the test first waits until the database holds
  // the end of each text.
  for (const text of ['milk 牛奶', 'the last word', 'not yet saved 🥛'])
    await expect.poll(keptTexts).toContainEqual(expect.stringMatching(`${text}$`))
  await program.kill()

  await restart()
  await showEditor(page)
  await page.waitForSelector('.app-toast::-p-text(已恢复上次打开的 3 个文件)')
  // Restoring must not write: the file keeps its old text until Ctrl+S.
  expect(read('list.md')).toBe('# List\n')
  for (const name of ['list.md', 'long.txt']) {
    await showTab(name)
    await pressKeys(page, 'Control', 's')
  }
  await expect.poll(() => read('list.md')).toBe('# List\nmilk 牛奶')
  // Comparing inside the callback yields a boolean, so a failure does not print the whole long
  // text.
  await expect.poll(() => read('long.txt') === `${long}the last word`).toBe(true)
  await showTab('untitled')
  await pressKeys(page, 'Control', 's')
  await page.locator('.host-dialog .primary').click()
  await expect.poll(openTabs).not.toContain('●')
  const [name] = /untitled\S+/.exec(await openTabs())!
  expect(read(name)).toBe('not yet saved 🥛')
})

test('a tab merges changes of its file while the user types, and asks about changes of the same line', async () => {
  await openFile(page, 'other.md')
  write('other.md', 'two\n')
  await shown('two')
  await typeAtEnd('mine')
  write('other.md', 'three\n')
  await shown('three')
  await typeAtEnd(' too')
  await pressKeys(page, 'Control', 's')
  await expect.poll(() => read('other.md')).toBe('three\nmine too')
  await typeAtEnd('!')
  write('other.md', 'three\nyours')
  await page.waitForSelector('.workspace ::-p-text(磁盘上)')
  await pressKeys(page, 'Control', 's')
  await page.locator('dialog button::-p-text(保留这里的)').click()
  await expect.poll(() => read('other.md')).toBe('three\nmine too!')
  await typeAtEnd(' more')
  await pressKeys(page, 'Control', 'w')
  await page.locator('dialog button::-p-text(保存并关闭)').click()
  await expect.poll(() => read('other.md')).toBe('three\nmine too! more')
  await expect.poll(openTabs).not.toContain('other.md')
})

test('closing several tabs asks only once', async () => {
  await openFile(page, 'other.md')
  await typeAtEnd('thrown away')
  await beginText()
  await typeAtEnd('this too')
  await openFile(page, 'list.md')
  await page.locator('.editor-tab ::-p-text(list.md)').click({ button: 'right' })
  await page.locator('[role="menuitem"]::-p-text(关闭其他)').click()
  // long.txt is closed as well, but it has no unsaved text, so the question speaks of 2 files.
  await page.waitForSelector('dialog ::-p-text(2 个文件有未保存的改动)')
  await page.locator('dialog button::-p-text(不保存)').click()
  await expect.poll(openTabs).toBe('list.md')
  expect(read('other.md')).toBe('three\nmine too! more')
})

test('a window that was closed while typing comes back with its files and the complete text', async () => {
  await openFile(page, 'long.txt')
  await typeAtEnd(' and one more')
  await beginText()
  await typeAtEnd('begun')
  // With runBeforeUnload, close does not wait until the page is gone, so the end of the program is
  // awaited before the restart.
  await page.close({ runBeforeUnload: true })
  await program.ended()

  await restart()
  await showEditor(page)
  await page.waitForSelector('.app-toast::-p-text(已恢复上次打开的 3 个文件)')
  await shown('begun')
  expect(await openTabs()).toMatch(/^list.md long.txt● untitled\S+●$/)
  await showTab('long.txt')
  await pressKeys(page, 'Control', 's')
  await expect.poll(() => read('long.txt').endsWith('last word and one more')).toBe(true)
})

test('the unsaved texts of the same file from two windows are both restored', async () => {
  await openFile(page, 'other.md')
  await typeAtEnd('here')
  await page.evaluate((path) => hostApi.workspace.openEditorWindow(path, 'notes'), folder)
  const second = await editorWindow(page.browser())
  await openFile(second, 'other.md')
  await typeAtEnd('there', second)
  await second.close({ runBeforeUnload: true })
  await reload(page)
  await showEditor(page)
  await page.waitForSelector('.app-toast::-p-text(已恢复)')
  // Both tabs belong to other.md, and their titles tell them apart: the full path has the text of
  // the first window, the bare name that of the second.
  for (const [title, text] of [
    [join(folder, 'other.md'), 'here'],
    ['other.md', 'there'],
  ]) {
    await page.locator(`.editor-tab[title="${title}"] [role="tab"]`).click()
    await shown(text!)
  }
})

test('text that the user does not want to save is not written to its file, however the tab is closed', async () => {
  // The page is reloaded to start with the changed setting. It stays on for the later tests, and
  // the next one relies on saving when the focus moves.
  await page.evaluate(() => localStorage.setItem('editor.autoSave', '1'))
  await reload(page)
  await showEditor(page)
  const ways = [
    () => pressKeys(page, 'Control', 'w'),
    () => page.locator('.editor-tab[data-active] [aria-label="关闭"]').click(),
    async () => {
      await page.locator('.editor-tab[data-active]').click({ button: 'right' })
      await page.locator('.popup-menu [role="menuitem"]::-p-text(关闭)').click()
    },
  ]
  for (const close of ways) {
    await openFile(page, 'plan.md')
    await typeAtEnd('不要')
    await close()
    await page.waitForSelector('dialog ::-p-text(不保存)')
    // With auto-save on, moving the focus away saves, as the end of this test shows. While the
    // question is open it must not, or `不要` would reach the disk before the user has answered.
    await page.evaluate(() => window.dispatchEvent(new Event('blur'))) // the user switches to another window
    await page.locator('dialog button::-p-text(不保存)').click()
    await expect.poll(openTabs).not.toContain('plan.md')
    expect(read('plan.md')).toBe('plan\n')
  }
  await openFile(page, 'plan.md')
  await typeAtEnd('要')
  await page.locator('.workspace-side [role="treeitem"]').click()
  await expect.poll(() => read('plan.md')).toBe('plan\n要')
})

// `slowly` empties the file at once and fills it in four parts, 700 ms apart, so it is incomplete
// for almost 3 seconds. `again and again` writes the complete text 30 times, 100 ms apart, so a
// save can fall between two writes.
test.each([
  ['slowly', `const f = openSync(path, 'w'); for (const part of parts) { wait(700); writeSync(f, part) }`],
  ['again and again', `for (let i = 0; i < 30; i++) { writeFileSync(path, parts.join('')); wait(100) }`],
])('text typed while a program writes the file %s is kept, and so is its output', async (how, code) => {
  // Old and new output differ in the fifth line alone, far from the end where the user types, so
  // the two changes do not collide.
  const lines = (fifth: string) =>
    Array.from({ length: 40 }, (_, at) => (at === 4 ? fifth : `line ${at}`) + '\n').join('')
  const name = `${how}.md`
  // Atomics.wait on a value that nothing changes serves as a blocking pause. JSON.stringify turns
  // the path and the parts into literals for the child's code, and the expression cuts the 40
  // lines into 4 parts of 10.
  const setup = `const { openSync, writeSync, writeFileSync } = require('node:fs')
    const wait = (ms) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms)
    const path = ${JSON.stringify(join(folder, name))}, parts = ${JSON.stringify(lines('new').match(/(?:.*\n){10}/g))}\n`
  write(name, lines('old'))
  await openFile(page, name)
  // Listening starts together with the child, so its exit is not missed if it ends during the
  // steps below.
  const ended = once(spawn(process.execPath, ['-e', setup + code]), 'exit')
  await expect.poll(() => read(name)).not.toBe(lines('old'))
  await typeAtEnd('my words')
  await page.locator('.workspace-side [role="treeitem"]').click() // moving the focus saves
  await ended
  await expect.poll(() => read(name)).toBe(`${lines('new')}my words`)
})

test('a file is opened and saved in the encoding that the user chooses', async () => {
  const big5 = (hex: string) => writeFileSync(join(folder, 'old.txt'), Buffer.from(hex, 'hex'))
  // The menu offers an encoding in more than one place: the first entry reads the file again with
  // it, the last one saves the text in it.
  const chooseEncoding = async (at: number, name: string) => {
    await page.locator('.status-bar [title="选择编码"]').click()
    const entries = await page.$$(
      `.status-menu:popover-open ::-p-xpath(.//*[@role="menuitem"][contains(., "${name}")])`,
    )
    await entries.at(at)!.click()
  }
  big5('bbf9aee620') // 價格
  await openFile(page, 'old.txt')
  await page.waitForSelector('.status-bar ::-p-text(GBK)') // its bytes mean something there, too
  await chooseEncoding(0, 'Big5')
  await shown('價格')
  await typeAtEnd('10')
  await pressKeys(page, 'Control', 's')
  await expect.poll(() => readFileSync(join(folder, 'old.txt'), 'hex')).toBe('bbf9aee6203130')
  await typeAtEnd('한')
  await chooseEncoding(-1, 'Shift JIS')
  const message = () => page.$eval('.app-toast', ({ textContent }) => textContent)
  await expect.poll(message).toContain('Shift JIS 里没有这些字符：한')
  expect(readFileSync(join(folder, 'old.txt'), 'hex')).toBe('bbf9aee6203130')
  await chooseEncoding(-1, 'UTF-16 LE')
  await expect.poll(() => readFileSync(join(folder, 'old.txt'), 'utf16le')).toBe('\ufeff價格 10한')
})

test('each folder restores its own tabs, and closing all of them closes all', async () => {
  const other = join(program.home, 'other')
  mkdirSync(other)
  writeFileSync(join(other, 'b.md'), 'b')
  const open = async (folder: string) => {
    await chooseInMenu(page, '文件', '打开文件夹…')
    await choosePlace(page, folder)
  }
  const names = async () => (await openTabs()).split(' ').filter(Boolean).toSorted()
  const before = await names()
  const unsaved = before.filter((name) => name.endsWith('●'))
  // Without a saved tab, changing the folder would have nothing to close and restore.
  expect(before.length).toBeGreaterThan(unsaved.length)
  await open(other)
  await refuseTrust(page)
  await expect.poll(names).toEqual(unsaved) // tabs with unsaved text stay open
  await openFile(page, 'b.md')
  await open(folder)
  await expect.poll(names).toEqual(before)
  await open(other)
  await expect.poll(names).toEqual([...unsaved, 'b.md'].toSorted())
  await open(folder)
  await expect.poll(names).toEqual(before)
  await page.locator('.editor-tab[data-active]').click({ button: 'right' })
  await page.locator('.popup-menu [role="menuitem"]::-p-text(全部关闭)').click()
  await page.locator('dialog button::-p-text(不保存)').click()
  await expect.poll(names).toEqual([])
  // The list is already empty; the pause would reveal tabs that come back afterwards.
  await wait(500)
  expect(await names()).toEqual([])
})

/** Returns the texts that the program would restore after a kill. */
const keptTexts = () =>
  page.evaluate(async () =>
    (await hostApi.database.findAll('unsaved_texts')).items.map(({ text }) => String(text).slice(-20)),
  )

async function beginText(): Promise<void> {
  await pressKeys(page, 'Control', 'n')
  await page.waitForSelector('.editor-tabs [aria-selected="true"]::-p-text(untitled)')
}

/**
 * The default is evaluated on each call, so it uses whatever `page` refers to at that moment.
 */
async function typeAtEnd(text: string, window = page): Promise<void> {
  await window.locator('.monaco-editor .view-lines').click()
  await pressKeys(window, 'Control', 'End')
  await window.keyboard.type(text)
}

const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
const read = (name: string) => readFileSync(join(folder, name), 'utf8')
const shown = (text: string) => page.waitForSelector(`.monaco-editor .view-lines ::-p-text(${text})`)
const showTab = (name: string) => page.locator(`.editor-tabs [role="tab"]::-p-text(${name})`).click()
const openTabs = () =>
  page.$$eval('.editor-tabs [role="tab"]', (tabs) => tabs.map((tab) => tab.textContent).join(' '))

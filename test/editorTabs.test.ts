import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { KeyInput } from 'puppeteer-core'
import { beforeAll, expect, test, vi } from 'vitest'
import { folder, page, program, restart, startChat } from './startChat'
import { openInEditor } from './user'

const long = `${'一行文字 and some words\n'.repeat(60_000)}` // 2 MB
startChat({ isConnected: false, folderName: 'notes' })
beforeAll(async () => {
  write('list.md', '# List\n')
  write('long.txt', long)
  write('other.md', 'one\n')
  await page.evaluate(() => localStorage.setItem('editor.autoSave', '0'))
  await openInEditor(page, folder)
})

test('what was typed is there after a kill: in two files, one of 2 MB, and in a text without a file', async () => {
  await openFile('list.md')
  await typeAtEnd('milk 牛奶')
  await openFile('long.txt')
  await typeAtEnd('the last word')
  await keys('Control', 'n')
  await typeAtEnd('not yet saved 🥛')
  await wait(1000)
  await program.kill()

  await restart()
  await page.locator('.sidebar ::-p-text(编辑器)').click()
  await page.waitForFunction(() => document.querySelectorAll('.editor-tabs [role="tab"]').length === 3)
  expect(read('list.md')).toBe('# List\n')
  for (const name of ['list.md', 'long.txt']) {
    await showTab(name)
    await keys('Control', 's')
  }
  await vi.waitFor(() => expect(read('list.md')).toBe('# List\nmilk 牛奶'))
  await vi.waitFor(() => expect(read('long.txt') === `${long}the last word`).toBe(true))
  await showTab('untitled')
  await keys('Control', 's')
  await page.locator('.host-dialog .primary').click()
  await vi.waitFor(async () => expect(await openTabs()).not.toContain('●'))
  const name = (await openTabs()).find((tab) => tab.includes('untitled'))!
  expect(read(name)).toBe('not yet saved 🥛')
})

test('a tab follows its file, and its user chooses between two changes', async () => {
  await openFile('other.md')
  write('other.md', 'two\n')
  await shown('two')
  await typeAtEnd('mine')
  write('other.md', 'three\n')
  await page.waitForSelector('.workspace ::-p-text(磁盘上)')
  await keys('Control', 's')
  await page.locator('dialog button::-p-text(保留这里的)').click()
  await vi.waitFor(() => expect(read('other.md')).toBe('two\nmine'))
  await typeAtEnd(' more')
  await keys('Control', 'w')
  await page.locator('dialog button::-p-text(保存并关闭)').click()
  await vi.waitFor(() => expect(read('other.md')).toBe('two\nmine more'))
  expect(await openTabs()).not.toContain('other.md')
})

async function openFile(name: string): Promise<void> {
  await page.locator(`.workspace-side [role="treeitem"]::-p-text(${name})`).click()
  await page.waitForSelector(`.editor-tabs [aria-selected="true"]::-p-text(${name})`)
}

async function typeAtEnd(text: string): Promise<void> {
  await page.locator('.monaco-editor .view-lines').click()
  await keys('Control', 'End')
  await page.keyboard.type(text)
}

async function keys(held: KeyInput, key: KeyInput): Promise<void> {
  await page.keyboard.down(held)
  await page.keyboard.press(key)
  await page.keyboard.up(held)
}

const write = (name: string, text: string) => writeFileSync(join(folder, name), text)
const read = (name: string) => readFileSync(join(folder, name), 'utf8')
const shown = (text: string) => page.waitForSelector(`.monaco-editor .view-lines ::-p-text(${text})`)
const showTab = (name: string) => page.locator(`.editor-tabs [role="tab"]::-p-text(${name})`).click()
const openTabs = () => page.$$eval('.editor-tabs [role="tab"]', (tabs) => tabs.map((tab) => tab.textContent))

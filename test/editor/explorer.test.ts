import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { folder, page, startChat } from '../startChat'
import { openInEditor } from '../user'

startChat({ isConnected: false })

const write = (path: string, text = '') => {
  mkdirSync(join(folder, path, '..'), { recursive: true })
  writeFileSync(join(folder, path), text)
}
const row = (name: string) => page.locator(`.tree-row ::-p-text(${name})`)
const names = () => page.$$eval('.tree-row', (rows) => rows.map((row) => row.textContent))

beforeAll(async () => {
  write('src/main/App.java', 'class App {}')
  write('readme.md')
  await openInEditor(page, folder)
})

test('the welcome screen creates a file in a subfolder, and keeps its name while the question is postponed', async () => {
  const press = (text: string) => page.locator(`.dialog button::-p-text(${text})`).click()
  await page.locator('.welcome button::-p-text(新建文件)').click()
  await page.locator('.dialog input').fill('src/first.ts')
  await press('取消')
  await page.locator('.welcome button::-p-text(新建文件)').click()
  await press('创建')
  await page.waitForSelector('.editor-area [role="tab"] ::-p-text(first.ts)')
  rmSync(join(folder, 'src/first.ts'))
})

test('an expanded folder shows its files and follows changes on disk', async () => {
  await row('src').click()
  await row('main').click()
  await row('App.java').wait()
  write('src/main/New.java')
  write('src/b.txt')
  await row('New.java').wait()
  rmSync(join(folder, 'src/main/App.java'))
  await page.waitForFunction(() => !document.body.innerText.includes('App.java'))
  expect(await names()).toEqual(['src', 'main', 'JVNew.java', 'TXTb.txt', 'MDreadme.md'])
})

const menu = (label: string) => page.locator(`.popup-menu ::-p-text(${label})`)
const pressRight = (name: string) => row(name).click({ button: 'right' })

test('a new file never replaces an existing one, and a hidden file is visible after it was created', async () => {
  write('src/.env', 'KEY=1')
  await pressRight('main')
  await menu('新建文件').click()
  await page.keyboard.type('New.java')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.app-toast ::-p-text(已存在同名文件：New.java)')
  await page.locator('.name-field').fill('.env')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.tree-row[aria-current] ::-p-text(.env)')
  expect(readFileSync(join(folder, 'src/.env'), 'utf8')).toBe('KEY=1')
  expect(await names()).toEqual([
    'src',
    'main',
    'ENV.env',
    'JVNew.java',
    'ENV.env',
    'TXTb.txt',
    'MDreadme.md',
  ])
})

const toTree = () => page.focus('[role="tree"]')
const edit = async (name: 'Copy' | 'Cut' | 'Paste', key: 'c' | 'x' | 'v') => {
  await page.keyboard.down('Control')
  await page.keyboard.press(key, { commands: [name] })
  await page.keyboard.up('Control')
}

test('the tab of a renamed file stays open', async () => {
  await row('New.java').click()
  await page.waitForSelector('[role="tab"][aria-selected="true"] ::-p-text(New.java)')
  await toTree()
  await page.keyboard.press('F2')
  await page.locator('.name-field').fill('Order.java')
  await page.keyboard.press('Enter')
  await page.waitForSelector('[role="tab"][aria-selected="true"] ::-p-text(Order.java)')
  await page.waitForSelector('.tree-row[aria-current] ::-p-text(Order.java)')
  expect(readdirSync(join(folder, 'src/main'))).toEqual(['.env', 'Order.java'])
})

test('pasting replaces a file of the same name only after confirmation', async () => {
  write('src/main/b.txt', 'inner')
  write('src/b.txt', 'outer')
  await row('b.txt').wait()
  await page.waitForFunction(() => document.body.innerText.split('b.txt').length === 3)
  await row('b.txt').click() // the first match is in the folder main
  await toTree()
  await edit('Copy', 'c')
  await row('readme.md').click()
  await row('src').click({ button: 'right' })
  await menu('粘贴').click()
  await page.locator('.dialog button::-p-text(保留两者)').click()
  await row('b (2).txt').wait()
  const read = (name: string) => readFileSync(join(folder, name), 'utf8')
  expect([read('src/b.txt'), read('src/b (2).txt')]).toEqual(['outer', 'inner'])
})

test('two identical questions can both be cancelled', async () => {
  await row('readme.md').click()
  await toTree()
  await page.evaluate(() => {
    const press = () => new KeyboardEvent('keydown', { key: 'Delete', bubbles: true })
    for (const event of [press(), press()]) document.activeElement!.dispatchEvent(event)
  })
  const first = await page.waitForSelector('dialog:modal')
  await first!.evaluate((dialog) => dialog.toggleAttribute('data-first', true))
  await page.keyboard.press('Escape')
  await page.waitForSelector('dialog:modal:not([data-first])')
  await page.keyboard.press('Escape')
  await page.waitForSelector('dialog', { hidden: true })
})

test('a folder is deleted with its content after confirmation', async () => {
  await pressRight('main')
  await menu('删除').click()
  await page.waitForSelector('.dialog ::-p-text(这将删除整个目录及其内容。)')
  await page.locator('.dialog button::-p-text(删除)').click()
  await page.waitForFunction(
    () => ![...document.querySelectorAll('.tree-row')].some((row) => row.textContent === 'main'),
  )
  expect(existsSync(join(folder, 'src/main'))).toBe(false)
})

test('only the visible entries of a large folder are rendered, and the keys reach its end', async () => {
  for (let number = 1; number <= 3000; number++) write(`src/many/Class${number}.java`)
  await row('many').click()
  await row('Class1.java').wait()
  await toTree()
  await page.keyboard.type('class3000')
  await row('Class3000.java').wait()
  expect((await names()).length).toBeLessThan(120)
})

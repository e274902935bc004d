import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { folder, page, startChat } from './startChat'
import { openInEditor } from './user'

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

test('the welcome screen makes a file in a sub-folder, and keeps its name while the question is put off', async () => {
  const press = (text: string) => page.locator(`.dialog button::-p-text(${text})`).click()
  await page.locator('.welcome button::-p-text(新建文件)').click()
  await page.locator('.dialog input').fill('src/first.ts')
  await press('取消')
  await page.locator('.welcome button::-p-text(新建文件)').click()
  await press('创建')
  await page.waitForSelector('.editor-area [role="tab"] ::-p-text(first.ts)')
  rmSync(join(folder, 'src/first.ts'))
})

test('a folder shows what lies in it once it is unfolded, and follows the disk', async () => {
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

test('a new file never empties a namesake, and a hidden one can be seen once it is made', async () => {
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

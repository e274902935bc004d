import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, extname, join } from 'node:path'
import { expect, test } from 'vitest'
import { ended, folder, models, newChat, page, program, say, shown, startChat } from './startChat'
import { chooseMode, choosePlace } from './user'

startChat()

const write = (path: string, content: string) => ({ name: 'file-write', args: { path, content } })
const notice = (text: string) => page.waitForSelector(`.app-toast::-p-text(${text})`)

async function saveByMenu(): Promise<void> {
  await page.locator('[aria-label="更多操作"]').click()
  await page.locator('[role="menuitem"] ::-p-text(保存到工作空间)').click()
}

async function useFolder(path: string): Promise<void> {
  await page.locator('.composer-folder').click()
  await page.locator('[role="menuitem"] ::-p-text(选择其他文件夹…)').click()
  await choosePlace(page, path)
  await page.waitForSelector(`.composer-folder::-p-text(${basename(path)})`)
}

/** Returns all files below a folder with their content, except the program's own notes. */
const contentOf = (place: string) =>
  Object.fromEntries(
    readdirSync(place, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && !entry.parentPath.includes('.rezazevar'))
      .map(({ parentPath, name }) => join(parentPath, name))
      .map((path) => [path.slice(place.length + 1), readFileSync(path, 'utf8')]),
  )

const web = { tea: '<h1>茶</h1>', coffee: '<h1>咖啡</h1>' }
const menu = { title: '菜单', sections: [{ type: 'paragraph', text: '绿茶' }] }

test('a saved conversation includes its created files, replaces none, and moves no files out of projects', async () => {
  models.play([
    {
      text: '先做两个网页。',
      calls: [write('tea/index.html', web.tea), write('coffee/index.html', web.coffee)],
    },
    { calls: [{ name: 'docx-generate', args: menu }] },
    { text: '网页和菜单都**做好了**。' },
  ])
  await newChat({ path: folder, name: 'shop' })
  await say('做两个网页和一份菜单')
  await shown('做好了')
  await ended()

  const archive = join(program.home, 'archive')
  mkdirSync(archive)
  mkdirSync(join(archive, 'tea'))
  writeFileSync(join(archive, 'tea/index.html'), 'my own')
  await useFolder(archive)
  await saveByMenu()
  await page.waitForSelector('.dialog ::-p-text(清理时会移走 (1))')
  await page.locator('.dialog ::-p-text(保存并清理)').click()
  await notice('已合并 3 个产物文件到 archive，并清理 1 个原文件')
  await notice('放在其中的「shop」')

  expect(contentOf(folder)).toEqual({ 'tea/index.html': web.tea, 'coffee/index.html': web.coffee })
  const saved = contentOf(archive)
  expect(saved).toMatchObject({
    'tea/index.html': 'my own',
    'shop/tea/index.html': web.tea,
    'shop/coffee/index.html': web.coffee,
  })
  const markdown = Object.keys(saved).find((name) => /^做两个网页和一份菜单_.*\.md$/.test(name))
  expect(saved[markdown!]).toMatch(
    /You[^]+做两个网页和一份菜单[^]+Quorvel[^]+先做两个网页。[^]+\*\*做好了\*\*/,
  )

  await page.mouse.move(0, 0) // a hover card has opened where the dialog was
  await page.waitForSelector('.hover-card', { hidden: true })
  await page.locator('.run-files ::-p-text(菜单.docx)').click() // the link opens the file at its new path
  await page.waitForSelector(`.file-view [title="${join(archive, '菜单.docx')}"]`)
  await page.locator('[aria-label="返回列表"]').click()
  await page.waitForSelector('.side-list .list-row')
  const made = await page.$$eval('.side-list .list-row button span', (names) =>
    names.map((name) => name.textContent),
  )
  expect(made.toSorted()).toEqual(['index.html', 'index.html', '菜单.docx'])
  await page.locator('[aria-label="关闭侧边栏"]').click()
  await page.waitForSelector('.side-panel', { hidden: true })
})

test('a deleted folder is not created again: the user chooses another one', async () => {
  models.play([{ text: '绿茶。' }])
  const [gone, notes] = [join(program.home, 'gone'), join(program.home, 'notes')]
  for (const path of [gone, notes]) mkdirSync(path)
  await newChat({ path: gone, name: 'gone' })
  await chooseMode(page, '对话')
  await say('什么茶好？')
  await shown('绿茶。')
  await ended()
  rmSync(gone, { recursive: true })
  await saveByMenu()
  await choosePlace(page, notes)
  await notice('已保存到工作空间：什么茶好')
  expect(readdirSync(notes).map((name) => extname(name))).toEqual(['.json', '.md'])
  expect(existsSync(gone)).toBe(false)
})

test('files of a running task stay in its folder, and are shown in their last state', async () => {
  const generate = (text: string) => ({
    name: 'docx-generate',
    args: { title: '价目表', replace: true, sections: [{ type: 'paragraph', text }] },
  })
  const wait = { name: 'shell-exec', args: { command: 'until [ -e go ]; do sleep 0.1; done' } }
  models.play([
    { calls: [generate('旧价格')] },
    { calls: [wait] },
    { calls: [generate('新价格')] },
    { text: '价目表写好了。' },
  ])
  await newChat({ path: folder, name: 'shop' })
  await say('写一份价目表')
  await shown('until [ -e go ]')
  const prices = join(program.home, 'prices')
  mkdirSync(prices)
  await useFolder(prices)
  await saveByMenu()
  await page.waitForSelector('.dialog ::-p-text(只复制，原文件总会保留 (1))')
  await page.locator('.dialog ::-p-text(仅保存)').click()
  await notice('已合并 1 个产物文件到 prices')
  writeFileSync(join(folder, 'go'), '')
  await shown('价目表写好了')
  await ended()
  await page.locator('.run-files ::-p-text(价目表.docx)').click()
  await page.waitForSelector('.file-view [title*="/shop/.quorvel-output/"]')
})

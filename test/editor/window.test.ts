import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ElementHandle, Page, Target } from 'puppeteer-core'
import { expect, test } from 'vitest'
import type { Turn } from '../modelService'
import { folder, models, newChat, page, program, say, shown, startChat } from '../startChat'
import {
  chooseInMenu,
  editorWindows,
  openEditorWindow,
  refuseTrust,
  register,
  reload,
  showEditor,
  shownIn,
  signIn,
  signOut,
} from '../user'

startChat({ folderName: 'shop 100%' })

let editor: Page

async function sayBesideEditor(text: string): Promise<void> {
  await editor.locator('.composer textarea').fill(text)
  await editor.keyboard.press('Enter')
}

const lastAsked = () => JSON.stringify(models.asked.at(-1)?.body.messages)

test('the editor opens the chat’s folder, even if it was opened before without one', async () => {
  await showEditor(page)
  await page.waitForSelector('.workspace-empty')
  const kitchen = join(program.home, 'kitchen')
  mkdirSync(kitchen)
  await newChat({ path: kitchen, name: 'kitchen' })
  await page.locator('.sidebar ::-p-text(新增任务)').click()
  await newChat({ path: kitchen, name: 'kitchen' })
  await shown('kitchen', '.composer')
  await showEditor(page)
  await page.waitForSelector('.workspace-body')
  await refuseTrust(page)
  await page.locator('.sidebar ::-p-text(新增任务)').click()
})

test('the editor opens in a separate window with the chat’s folder, and later folders in the same window', async () => {
  await newChat({ path: folder, name: 'shop 100%' })
  editor = await openEditorWindow(page)
  await refuseTrust(editor)
  expect(await editor.title()).toBe('编辑器 - shop 100%')
  await editor.waitForSelector('.menu-title::-p-text(转到)') // a menu that the chat window doesn't have
  void page.evaluate(() => void hostApi.workspace.openFolder())
  await page.locator('.host-dialog button::-p-text(取消)').click() // the dialog opens in the window that requested it

  const other = join(program.home, 'garden')
  mkdirSync(other)
  await page.evaluate((path) => hostApi.workspace.openEditorWindow(path, 'garden'), other)
  await editor.waitForFunction(() => document.title === '编辑器 - garden')
  await refuseTrust(editor)
  expect(editorWindows(page)).toHaveLength(1)
  await reload(editor)
  await editor.waitForFunction(() => document.title === '编辑器 - garden')
  await page.evaluate((path) => hostApi.workspace.openEditorWindow(path, 'shop 100%'), folder)
  await editor.waitForFunction(() => document.title === '编辑器 - shop 100%')
})

test('selected code is sent with the next message, with its file and lines', async () => {
  models.play([{ text: `${'一段话。\n\n'.repeat(60)}它把价格加起来。` }])
  await editor.waitForSelector('.composer')
  await editor.evaluate(() => {
    const detail = { path: '/shop/cart.ts#L3-4', name: 'cart.ts:3-4', content: 'sum(prices)' }
    window.dispatchEvent(new CustomEvent('ai-chat:add', { detail }))
  })
  await editor.waitForSelector('.attachment-chip::-p-text(cart.ts:3-4)')
  await sayBesideEditor('这段代码做什么？')
  await shownIn(editor, '它把价格加起来。')
  for (const part of ['.task-bar', '.composer'])
    expect(await (await editor.$(part))!.isIntersectingViewport()).toBe(true)
  expect(lastAsked()).toMatch(/cart\.ts#L3-4 ===\\nsum\(prices\)/)
})

const waitFor = (name: string) => ({
  name: 'shell-exec',
  args: { command: `until [ -e ${name} ]; do sleep 0.1; done` },
})

test('two windows show the same running task, which continues when one of them is closed', async () => {
  const steps: Turn[] = [
    { calls: [waitFor('first')] },
    { text: '第一个信号到了。', calls: [waitFor('second')] },
    { text: '第二个信号也到了。' },
  ]
  models.play(({ body: { messages } }) =>
    JSON.stringify(messages).includes('等两个信号')
      ? steps[messages.filter(({ role }) => role === 'tool').length]!
      : { text: '主窗口的问题答完了。' },
  )
  await editor.locator('.task-bar [aria-label="新建任务"]').click()
  await sayBesideEditor('等两个信号')
  await editor.waitForSelector('.task-tab [title="执行中"]')
  await newChat()
  await say('主窗口的问题')
  await shown('主窗口的问题答完了。')

  await page.locator('.sidebar ::-p-text(等两个信号)').click()
  await page.waitForSelector('.composer-stop')
  writeFileSync(join(folder, 'first'), '')
  await shown('第一个信号到了。')
  await editor.close()
  await reload(page) // asks nothing, because the task continues
  await shown('第一个信号到了。')
  writeFileSync(join(folder, 'second'), '')
  await shown('第二个信号也到了。')
  await reload(page)
  await shown('第二个信号也到了。')
})

test('the menu opens a file, lists it as a recent one, and undoes typing', async () => {
  const file = join(program.home, '账单.txt')
  writeFileSync(file, '一百元')
  await newChat({ path: folder, name: 'shop 100%' })
  editor = await openEditorWindow(page)
  await chooseInMenu(editor, '文件', '打开文件…')
  await editor.locator('.host-dialog [aria-label="位置"]').fill(program.home)
  await editor.keyboard.press('Enter')
  await editor.locator('.host-dialog [role="option"]::-p-text(账单.txt)').click()
  await editor.locator('.host-dialog .primary').click()
  const line = () => editor.$eval('.view-line', ({ textContent }) => textContent)
  await editor.locator('.view-line').click()
  await editor.keyboard.type('整')
  expect(await line()).toBe('一百元整')
  await chooseInMenu(editor, '编辑', '撤销')
  await expect.poll(line).toBe('一百元')

  await chooseInMenu(editor, '文件', '关闭文件')
  await editor.waitForSelector('.view-line', { hidden: true })
  await editor.locator('.menu-title ::-p-text(文件)').click()
  await editor.locator('.menu-sub ::-p-text(最近打开)').hover()
  await editor.locator('.menu-sub ::-p-text(账单.txt)').click()
  await editor.waitForSelector('.view-line')
})

test('open tasks are kept as tabs, and closing one activates its neighbour', async () => {
  const tabs = () =>
    editor.$$eval('.task-tab [role="tab"]', (tabs) =>
      tabs.map((tab) => tab.getAttribute('title') + (tab.ariaSelected === 'true' ? ' ←' : '')),
    )
  await editor.locator('.task-tab ::-p-text(这段代码做什么？)').click()
  const [first, ...others] = await tabs()
  expect(first).toBe('这段代码做什么？ ←')
  expect(others).toContain('等两个信号')
  await editor.locator('[data-active] [title="关闭标签"]').click()
  const left = [`${others[0]} ←`, ...others.slice(1)]
  await expect.poll(tabs).toEqual(left)
  await reload(editor)
  await expect.poll(tabs).toEqual(left)
  await editor.locator('.task-bar [title="历史任务"]').click()
  await editor.locator('.task-history ::-p-text(这段代码做什么？)').click()
  await expect.poll(tabs).toEqual([...others, '这段代码做什么？ ←'])

  // Another user signs in, who has none of these tabs.
  await signOut(page)
  await register(page, 'somebody')
  await expect.poll(tabs).toHaveLength(1)
  await signOut(page)
  await signIn(page)
  await expect
    .poll(async () => (await tabs()).map((tab) => tab.replace(' ←', '')))
    .toEqual(expect.arrayContaining([...others, '这段代码做什么？']))
})

test('a chat that replaces the last one keeps its folder', async () => {
  const count = () => editor.$$eval('.task-tab', (tabs) => tabs.length)
  for (let left = await count(); left > 1; left--) {
    await editor.locator('[data-active] [title="关闭标签"]').click()
    await expect.poll(count).toBe(left - 1)
  }
  await editor.locator('[data-active] [title="关闭标签"]').click()
  await editor.waitForSelector('.chat:not([data-begun])')
  const folderShown = () => editor.$eval('.composer', ({ textContent }) => textContent)
  await expect.poll(folderShown).toContain('shop 100%')
  expect(await editor.title()).toBe('编辑器 - shop 100%')
})

test('the program knows the path of a file that was given to the page', async () => {
  const file = join(folder, '价格.csv')
  writeFileSync(file, '1')
  const made = await page.evaluate(() => hostApi.pathOfFile(new File(['1'], '价格.csv')))
  expect(made).toBeNull()
  const input = (await page.$('input[type="file"]')) as ElementHandle<HTMLInputElement>
  const place = input.evaluate(
    (input) =>
      new Promise((tell) =>
        input.addEventListener('change', () => tell(hostApi.pathOfFile(input.files![0]!)), { capture: true }),
      ),
  )
  await input.uploadFile(file)
  expect(await place).toBe(file)
})

test('the main window can be closed first, and reopened', async () => {
  const browser = page.browser()
  await page.close()
  await chooseInMenu(editor, '文件', '显示主窗口')
  const isMain = (target: Target) => target.url() === 'http://quorvel.localhost/'
  const main = (await (await browser.waitForTarget(isMain)).page())!
  await main.waitForSelector('.sidebar')
})

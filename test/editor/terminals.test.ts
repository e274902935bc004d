import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { folder, models, page, program, say, shown, startChat } from '../startChat'
import { openFile, openInEditor, pressKeys, reload } from '../user'

startChat()

const screen = () =>
  page.$eval('.terminal-view .xterm-rows', (rows) => (rows as HTMLElement).innerText.replaceAll(/\s/g, ''))
const soon = <Found>(look: () => Found | Promise<Found>) =>
  vi.waitFor(look, { timeout: 10_000, interval: 50 })
const printed = (text: string) => expect.poll(screen).toContain(text)
const show = (view: string) => page.locator(`.sidebar ::-p-text(${view})`).click()
const type = async (line: string) => {
  await page.locator('.terminal-view .xterm-screen').click()
  await page.keyboard.type(`${line}\r`)
}
async function choose(command: string): Promise<void> {
  await pressKeys(page, 'Control', 'Shift', 'KeyP')
  await page.keyboard.type(command)
  await page.keyboard.press('Enter')
}
async function openNew(name: string, text: string): Promise<void> {
  writeFileSync(join(folder, name), text)
  await openFile(page, name)
}

test('endless output can be stopped with Ctrl+C, and the chat stays responsive meanwhile', async () => {
  await openInEditor(page, folder)
  expect(await page.$('.terminal-view')).toBeNull() // the folder isn't trusted
  await page.locator('.workspace-body ::-p-text(问题)').click()
  await page.locator('::-p-text(信任此文件夹)').click()
  await page.locator('::-p-aria([name="终端"][role="tab"])').click()
  await page.waitForSelector('.terminal-view .xterm-rows')
  // A terminal that opens on its own must not take the focus.
  expect(await page.$('.terminal-view :focus')).toBeNull()
  await type('yes')
  await printed('yyyyy')
  await show('新增任务')
  models.play([{ text: '茶有六类。' }])
  await say('茶有几类？')
  await shown('茶有六类。')
  await show('编辑器')
  await page.locator('.terminal-view .xterm-screen').click()
  await pressKeys(page, 'Control', 'KeyC')
  await page.keyboard.type('echo $((40 + 2)) lines\r')
  await printed('42lines')
})

test('a terminal keeps running in the background, without losing output', async () => {
  await page.locator('[aria-label="清空终端"]').click()
  await type('for i in $(seq 30); do printf "$i,"; sleep 0.1; done; touch counted')
  await show('新增任务')
  await expect.poll(() => existsSync(join(folder, 'counted'))).toBe(true)
  await show('编辑器')
  await printed(Array.from({ length: 30 }, (_, index) => `${index + 1},`).join(''))
})

test('a file with special characters in its name can be run, and one that cannot be quoted is refused', async () => {
  await openNew("it's $(touch planted).js", 'console.log("r" + "an it")')
  await page.locator('.terminal-view .xterm-screen').click()
  await page.keyboard.type('rm ') // the command isn't appended to a line that is being typed
  await choose('运行当前文件')
  await printed('ranit')
  expect(await screen()).not.toContain('rm')
  const shell = basename(process.env.SHELL || '/bin/bash')
  const titles = () =>
    page.$$eval('.terminal-panel aside .list-row', (rows) => rows.map((row) => row.textContent))
  await expect.poll(titles).toEqual([shell, `${shell} 2`])
  await openNew('typed.txt', '')
  await page.locator('.editor-tab[data-active]').click()
  await page.keyboard.type('a moment ago')
  await page.locator('.terminal-view .xterm-screen').click()
  await expect.poll(() => readFileSync(join(folder, 'typed.txt'), 'utf8')).toBe('a moment ago')
  await type('cat typed.txt | tr a-z A-Z')
  await printed('AMOMENTAGO')
  expect(existsSync(join(folder, 'planted'))).toBe(false)
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts: { 'a\x03touch planted\r': 'true' } }))
  await pressKeys(page, 'Control', 'Shift', 'KeyB')
  await page.waitForSelector('.app-toast ::-p-text(不能安全传递)')
  expect(existsSync(join(folder, 'planted'))).toBe(false)
})

test('the preview shows the edited page with its styles and scripts, which have no access to the program', async () => {
  writeFileSync(join(folder, 'tea.css'), 'p { color: rgb(1, 2, 3) }')
  await openNew(
    'tea.html',
    `<link rel="stylesheet" href="tea.css"><p></p><script>
      try { parent.hostApi; var reached = 'reached' } catch { reached = 'closed' }
      var p = document.querySelector('p')
      localStorage.visits = 1 + Number(localStorage.visits ?? 0)
      p.textContent = location.pathname + ' ' + localStorage.visits + ' ' + reached + ' ' + getComputedStyle(p).color
    </script>`,
  )
  await choose('预览当前网页')
  const previewed = (text: string) =>
    soon(async () => {
      const frame = page.frames().find((frame) => frame.url().endsWith('/tea.html'))
      expect(await frame?.$eval('body', (body) => body.innerText)).toBe(text)
    })
  await previewed('/tea.html 1 closed rgb(1, 2, 3)')
  writeFileSync(join(folder, 'tea.css'), 'p { color: rgb(4, 5, 6) }')
  await previewed('/tea.html 2 closed rgb(4, 5, 6)')
  await page.locator('.bottom-panel [role="tab"]::-p-text(终端)').click()
})

test('all shells end with their page or with the program', async () => {
  /** Writes the shell's process id to a file and returns it. */
  const idOf = (name: string) =>
    soon(() => {
      const pid = Number(readFileSync(join(folder, name), 'utf8'))
      expect(pid).toBeGreaterThan(1)
      return pid
    })
  const isGone = (pid: number) => soon(() => expect(() => process.kill(pid, 0)).toThrow())
  await type('echo $$ > first')
  const first = await idOf('first')
  await reload(page)
  await isGone(first)
  await page.evaluate(async (folder) => {
    const { id } = await hostApi.pty.create(folder)
    await hostApi.pty.write(id, 'echo $$ > second\r')
  }, folder)
  const second = await idOf('second')
  await program.quit()
  await isGone(second)
})

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it, test } from 'vitest'
import { folder, page, program, restart, startChat } from '../startChat'
import { openFile, openInEditor, pressKeys, showEditor } from '../user'

startChat({ isConnected: false, folderName: '我的 店' })

const shop = `function total(prices) {
  let sum = 0
  for (const price of prices) sum += price
  return sum
}
console.log('总价', total([3, 4]))
`

it('debugs a Node program with a breakpoint in a function, variables, output and exit code', async () => {
  writeFileSync(join(folder, 'shop.js'), shop)
  writeFileSync(join(folder, 'package.json'), '{ "scripts": { "start": "node ." } }')
  await openInEditor(page, folder)
  await page.locator('.workspace ::-p-text(shop.js)').click()
  const line = await page.locator('.monaco-editor .line-numbers::-p-text(4)').waitHandle()
  const { x, y } = (await line.boundingBox())!
  await page.mouse.click(x + 4, y + 4)
  await page.waitForSelector('.monaco-editor .breakpoint')
  // The breakpoint moves with its line, and the program runs with the unsaved text.
  await pressKeys(page, 'Control', 'Home')
  await page.keyboard.press('Enter') // the first edit of the saved file

  await page.locator('.activity-bar [title="运行和调试"]').click()
  await page.waitForSelector('.run-config ::-p-text(Node.js: shop.js)')
  expect(await page.$eval('.run-list small', ({ textContent }) => textContent)).toBe('5')

  await pressKeys(page, 'Control', 'Shift', 'f')
  await page.waitForSelector('.search input:focus')
  await page.keyboard.press('F5')
  await page.waitForSelector('.monaco-editor .paused-line')
  await page.waitForSelector('.search input:focus') // typed text goes there, not into the code
  await page.locator('.activity-bar [title="运行和调试"]').click()
  await page.waitForSelector('.run-values ::-p-text(sum)')
  const values = await page.$$eval('.run-values > div', (rows) => rows.map(({ title }) => title))
  expect(values).toEqual(expect.arrayContaining(['sum: number 7', 'prices: object Array(2)']))

  await page.keyboard.press('F5')
  await page.waitForSelector('.debug-toolbar', { hidden: true })
  await page.waitForSelector('.debug-console ::-p-text(退出码: 0)')
  const printed = await page.$eval('.bottom-panel .debug-console', ({ textContent }) => textContent)
  expect(printed?.match(/总价 7/g)).toHaveLength(1)

  const mayReload = await page.evaluate(() => {
    const press = { key: 'F5', shiftKey: true, bubbles: true, cancelable: true }
    return document.body.dispatchEvent(new KeyboardEvent('keydown', press))
  })
  expect(mayReload).toBe(false) // the user can't stop a program that has just ended
})

it('pauses a running program at its current line or reports that it is idle, and continues it', async () => {
  // The program ends on its own, in case this test fails and can't stop it.
  writeFileSync(
    join(folder, 'mill.js'),
    `process.once('SIGUSR2', (signal) => {
  while (signal && performance.now() < 100_000);
})
setTimeout(() => {}, 100_000)
console.log('就绪', process.pid)
`,
  )
  await page.locator('.activity-bar [title="资源管理器"]').click()
  await page.locator('.workspace ::-p-text(mill.js)').click()
  await page.locator('.activity-bar [title="运行和调试"]').click()
  await page.waitForSelector('.run-config ::-p-text(Node.js: mill.js)')
  await page.keyboard.press('F5')
  const ready = await page.waitForSelector('.bottom-panel .debug-console ::-p-text(就绪)')
  const pid = Number(/就绪 (\d+)/.exec(await ready!.evaluate((line) => line.textContent ?? ''))![1])
  await page.keyboard.press('F6')
  await page.waitForSelector('.run-panel ::-p-text(程序空闲)')
  await page.locator('.debug-toolbar [title^="继续"]').click()

  await page.waitForSelector('.debug-toolbar [title^="暂停"]')
  process.kill(pid, 'SIGUSR2')
  await page.locator('.debug-toolbar [title^="暂停"]').click()
  await page.waitForSelector('.monaco-editor .paused-line')
  await page.waitForSelector('.run-values ::-p-text(signal)')
  await page.locator('.debug-toolbar [title^="停止"]').click()
  await page.waitForSelector('.debug-toolbar', { hidden: true })
})

test('breakpoints are kept after a restart and when their file is renamed', async () => {
  const line = () =>
    page.$$eval('.monaco-editor .breakpoint', (marks) =>
      marks.map((mark) => mark.getBoundingClientRect().top),
    )
  await page.locator('.activity-bar [title="资源管理器"]').click()
  await openFile(page, 'shop.js')
  await expect.poll(line).toHaveLength(1)
  const before = await line()
  await program.quit()
  await restart()
  await showEditor(page)
  await openFile(page, 'shop.js')
  await expect.poll(line).toEqual(before)
  await page.locator('.workspace-side [role="treeitem"]::-p-text(shop.js)').click()
  await page.keyboard.press('F2')
  await page.waitForSelector('.workspace-side input:focus')
  await pressKeys(page, 'Control', 'a')
  await page.keyboard.type('店.js\n')
  await page.waitForSelector('.editor-tab[data-active] ::-p-text(店.js)')
  await expect.poll(line).toEqual(before)
  await page.locator('.activity-bar [title="运行和调试"]').click()
  await page.waitForSelector('.run-config ::-p-text(Node.js: 店.js)')
  await page.keyboard.press('F5')
  await page.waitForSelector('.monaco-editor .paused-line')
  await pressKeys(page, 'Shift', 'F5')
})

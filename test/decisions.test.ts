import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folder, models, newChat, page, press, say, shown, startChat } from './startChat'
import { chooseInMenu, chooseMode } from './user'

startChat()

test('a plan waits until the user has selected the requirements', async () => {
  const requirement = (title: string) => ({
    title,
    description: `写出${title}的页面`,
    priority: 'high',
    steps: [{ action: `写${title}`, verification: `${title}.html 存在`, targetFiles: [`${title}.html`] }],
  })
  const requirements = ['首页', '登录', '支付'].map(requirement)
  models.play(({ body: { tools = [], messages } }) => {
    if (tools.length === 0) return { text: JSON.stringify({ understanding: '做一个网站', requirements }) }
    const wanted = /(首页|登录|支付)\.html/.exec(
      String(messages.findLast(({ role }) => role === 'user')?.content),
    )
    return messages.at(-1)?.role === 'tool' || !wanted
      ? { text: '好了。', calls: [{ name: 'task_complete', args: {} }] }
      : { calls: [{ name: 'file-write', args: { path: wanted[0], content: '<p>页面</p>\n' } }] }
  })
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '规划')
  await say('做一个网店网站')
  await shown('执行所选需求（3/3）')
  await press('登录')
  await page.locator('[aria-label="补充新需求"]').fill('支持深色模式')
  await press('补充需求')
  await shown('执行所选需求（3/4）')
  await press('执行所选需求')
  await page.waitForSelector('.composer-stop', { hidden: true })
  expect(['首页', '登录', '支付'].map((name) => existsSync(join(folder, `${name}.html`)))).toEqual([
    true,
    false,
    true,
  ])
})

test('a request to delete files is also announced in other conversations', async () => {
  const old = join(folder, 'old.html')
  writeFileSync(old, '旧')
  // The previous plan is still being summarised by a request without tools.
  models.play(({ body: { tools = [], messages } }) =>
    tools.length === 0 || messages.some(({ role }) => role === 'tool')
      ? { text: '没有删。' }
      : { calls: [{ name: 'file-delete', args: { path: old } }] },
  )
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
  await say('删掉旧页面')
  await page.waitForSelector('.row-approval')
  expect(await page.$('.open-request')).toBeNull()
  await page.setViewport({ width: 900, height: 700 })
  await page.locator('[aria-label="打开详情面板"]').click() // must not cover the buttons
  await newChat({ path: folder, name: 'shop' }) // choosing a mode could miss the menu, which the request moves
  await page.waitForSelector('.open-request ::-p-text(后自动取消)')
  await press('去看看')
  await press('拒绝')
  await page.waitForSelector('.row-approval', { hidden: true })
  await page.locator('[aria-label="关闭侧边栏"]').click()
  await page.setViewport(null)
  expect(existsSync(old)).toBe(true)
})

test('a click that was meant for something else does not answer a new question', async () => {
  const left = join(folder, 'left.html')
  writeFileSync(left, '留')
  models.play(({ body: { messages } }) =>
    messages.some(({ role }) => role === 'tool')
      ? { text: '没有删。' }
      : { calls: [{ name: 'file-delete', args: { path: left } }] },
  )
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
  const isHit = page.evaluate(
    () =>
      new Promise<boolean>((tell) => {
        new MutationObserver((_changes, observer) => {
          const button = document.querySelector('.approval [data-kind="primary"]')
          if (!button) return
          observer.disconnect()
          const { x, y, width, height } = button.getBoundingClientRect()
          tell(document.elementFromPoint(x + width / 2, y + height / 2) === button)
        }).observe(document.body, { childList: true, subtree: true })
      }),
  )
  await say('删掉它')
  expect(await isHit).toBe(false)
  await press('拒绝')
  await shown('没有删。')
})

test('a task does not report refused work as done, nor ask for it again', async () => {
  const kept = join(folder, 'kept.html')
  writeFileSync(kept, '留')
  const file = { path: kept }
  models.play([
    { calls: [{ name: 'file-read', args: file }] },
    { calls: [{ name: 'file-delete', args: file }] },
    { text: '没有删除。你可以手动删除它。', calls: [{ name: 'no_action_needed', args: {} }] },
  ])
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
  await say('删掉旧页面')
  await page.waitForSelector('.approval')
  await press('拒绝')
  await shown('没有得到你的同意')
  expect(models.asked).toHaveLength(3)
  expect(await page.$$('.chat ::-p-text(可以接着做)')).toEqual([])
})

test('each step is shown completely before it runs, a skipped one is marked, and quitting asks for confirmation', async () => {
  const content = `${'一行文字\n'.repeat(300)}最后一行\n`
  const path = join(folder, 'long.txt')
  models.play(({ body: { messages } }) =>
    messages.some(({ role }) => role === 'tool')
      ? { text: '没有写。', calls: [{ name: 'no_action_needed', args: {} }] }
      : { calls: [{ name: 'file-write', args: { path, content } }] },
  )
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
  await page.locator('[aria-label="更多操作"]').click()
  await page.locator('.popup-menu ::-p-text(逐步确认)').click()
  await say('写一个长文件')
  await page.waitForSelector('.asked-call .diff-view')
  expect(await page.$eval('.asked-call', (call) => call.textContent)).toMatch(/写入[^]*最后一行/)
  for (const close of [
    () => chooseInMenu(page, '文件', '退出'),
    () => page.close({ runBeforeUnload: true }), // as the window's close button does
  ]) {
    await close()
    await page.waitForSelector('::-p-text(还有任务正在进行)')
    expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('取消')
    await page.locator('button::-p-text(取消)').click()
    await page.waitForSelector('::-p-text(还有任务正在进行)', { hidden: true })
  }
  await press('跳过此步骤')
  await shown('没有写。')
  expect(await page.$eval('.tool-status', (status) => status.textContent)).toBe('已跳过')
  expect(existsSync(path)).toBe(false)
})

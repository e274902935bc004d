import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { canHoldConnections } from '../src/main/tools/commands/sandbox/connections/canHoldConnections'
import { testHost } from '../src/main/tools/commands/sandbox/connections/holdConnections'
import { ended, folder, models, newChat, page, press, program, restart, say, startChat } from './startChat'
import { reload, shownIn } from './user'

startChat()

/** Records the system notifications. */
beforeAll(() =>
  page.evaluateOnNewDocument(() => {
    const notices: string[] = []
    window.Notification = class extends Notification {
      constructor(title: string, options?: NotificationOptions) {
        super(title, options)
        this.addEventListener('show', () => void notices.push(`${title}: ${options?.body}`))
        Object.assign(window, { latestNotice: this })
      }
    }
    Object.assign(window, { notices })
  }),
)

/** Stores automations that are due now. */
async function plan(names: string[], workspace: string | undefined = folder): Promise<void> {
  const automations = names.map((name) => ({
    ...{ id: name, name, prompt: `${name}：看看今天的订单`, type: 'remind', workspace },
    ...{
      frequencyType: 'once',
      onceDateTime: '2026-01-01T09:00',
      status: 'active',
      createdAt: 1,
      runCount: 0,
    },
  }))
  const record = { id: 'quorvel_automations', value: JSON.stringify(automations), changedAt: Date.now() }
  await page.evaluate((record) => hostApi.database.create('settings', record), record)
  await reload(page)
  await openAutomations()
}

const openAutomations = () => page.locator('.sidebar ::-p-text(自动化)').click()
const runningTasks = () => page.evaluate(async () => (await hostApi.agent.listRunning()).taskIds.length)
const count = (selector: string) => page.$$eval(selector, (found) => found.length)

test('six automations that are due at once run three at a time, and their results are in the chat', async () => {
  const skill = join(folder, '.rezazevar/skills/orders') // a skill that the user has neither allowed nor refused
  mkdirSync(skill, { recursive: true })
  writeFileSync(join(skill, 'SKILL.md'), '# 订单\n\n按店铺分组')
  models.play(({ body: { messages } }) =>
    messages.some(({ role }) => role === 'tool')
      ? { text: '今天有 3 个订单。', wait: 800 }
      : { calls: [{ name: 'skill-read', args: { slug: 'orders' } }] },
  )
  await plan(['一', '二', '三', '四', '五', '六'])
  let most = 0
  await expect
    .poll(
      async () => {
        most = Math.max(most, await count('.automation-running'))
        return count('.automation-card ::-p-text(✓ 已完成)')
      },
      { timeout: 40_000, interval: 50 },
    )
    .toBe(6)
  expect(most).toBe(3)
  expect(await count('.automation-card[data-status="active"]')).toBe(6)

  await page.locator('.automation ::-p-text(执行记录)').click()
  await page.locator('.automation-run ::-p-text(四)').click()
  await page.locator('.automation-details ::-p-text(查看对话)').click()
  await shownIn(page, '四：看看今天的订单')
  await shownIn(page, '今天有 3 个订单。')
  expect(JSON.stringify(models.asked)).not.toContain('按店铺分组')
  expect(await page.$eval('.chat-title h1', (title) => title.textContent)).toBe('四')
})

test('a reminder needs no folder, and shows a system notification', async () => {
  models.play([{ text: '该写日报了。', calls: [{ name: 'no_action_needed', args: {} }] }])
  await plan(['日报提醒'], '')
  await expect.poll(() => page.evaluate('notices')).toEqual(['日报提醒: 该写日报了。'])
  await page.locator('.automation ::-p-text(执行记录)').click()
  await page.locator('.automation-run[data-status="success"] ::-p-text(该写日报了。)').click()
})

test('an unattended run does only what can be undone or was allowed before', async () => {
  const [old, done] = ['old.txt', 'done.txt'].map((name) => join(folder, name)) as [string, string]
  writeFileSync(old, '旧')
  const lasting = `git stash drop; touch ${done}`
  models.play(({ body: { messages } }) =>
    messages.at(-1)?.role === 'tool'
      ? { text: '清理完了。', calls: [{ name: 'task_complete', args: {} }] }
      : { calls: [`rm -f ${old}`, lasting].map((command) => ({ name: 'shell-exec', args: { command } })) },
  )
  await plan(['清理'])
  await page.locator('.automation-card ::-p-text(已执行 1 次)').wait()
  expect([existsSync(old), existsSync(done)]).toEqual([false, false])

  await page.locator('.automation-card ::-p-text(运行一次)').click()
  await page.locator('.automation ::-p-text(执行记录)').click()
  await page.locator('.automation-run[data-status="running"]').click()
  await page.locator('.automation-details ::-p-text(查看对话)').click()
  await shownIn(page, '无人值守，已跳过：git 命令会删除只存在于仓库里的')
  await shownIn(page, '按时运行时也可以执行同样的操作')
  await press('允许执行')
  await expect.poll(() => existsSync(done), { timeout: 20_000 }).toBe(true)
  await page.waitForSelector('.composer-stop', { hidden: true })

  rmSync(done)
  await runAgain()
  await expect.poll(() => existsSync(done), { timeout: 20_000 }).toBe(true)
  await openAutomations()
  await page.locator('.automation-card ::-p-text(收回)').click()
  await page.waitForSelector('.automation-card ::-p-text(你允许过的)', { hidden: true })
  await expect.poll(runningTasks).toBe(0) // otherwise the browser asks before the next test leaves the page
})

test('a task that asks or ends is told only while no window has the focus', async () => {
  models.play(({ body: { messages } }) =>
    messages.at(-1)?.role === 'tool'
      ? { text: '清理完了。', calls: [{ name: 'task_complete', args: {} }] }
      : { calls: [{ name: 'shell-exec', args: { command: 'git stash drop; touch tidy.txt' } }] },
  )
  const notices = () => page.evaluate('notices')
  const setFocus = (isThere: boolean) =>
    page.evaluate((isThere) => void (document.hasFocus = () => isThere), isThere)
  await reload(page)
  await page.waitForSelector('.composer')
  for (const isThere of [true, false]) {
    await setFocus(isThere)
    await newChat({ path: folder, name: 'shop' })
    await say(isThere ? '先清理' : '再清理')
    await page.waitForSelector('.approval')
    await expect.poll(notices).toEqual(isThere ? [] : [expect.stringMatching(/^再清理: 等你回答：git 命令/)])
    await press('允许执行')
    await ended()
  }
  await expect.poll(notices).toContain('再清理: 已完成：清理完了。')
  await newChat()
  await page.evaluate('latestNotice.onclick()')
  await shownIn(page, '清理完了。')
})

/** Makes the only automation due again. */
async function runAgain(): Promise<void> {
  await page.evaluate(async () => {
    const [collection, id] = ['settings', 'quorvel_automations']
    const stored = await hostApi.database.findById(collection, id)
    const [automation] = JSON.parse(String(stored?.value))
    const value = JSON.stringify([{ ...automation, lastRun: 0 }])
    await hostApi.database.create(collection, { id, value, changedAt: Date.now() })
  })
  await reload(page)
}

test('a host that an unattended run could not reach can be allowed for the next one', async (context) => {
  context.skip(!(await canHoldConnections()), 'this system can’t hold connections')
  const server = createServer((_request, response) => response.end('今天的新闻'))
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  writeFileSync(join(folder, 'news.sh'), `curl -s http://${testHost}:${port} > news.txt`)
  models.play(({ body: { messages } }) =>
    messages.at(-1)?.role === 'tool'
      ? { text: '看过了。', calls: [{ name: 'task_complete', args: {} }] }
      : { calls: [{ name: 'shell-exec', args: { command: 'sh news.sh' } }] },
  )
  const news = () => readFileSync(join(folder, 'news.txt'), 'utf8')
  await plan(['新闻'])
  await page.evaluate(() => void (document.hasFocus = () => false))
  await page.locator('.automation-card ::-p-text(在对话里等你回答)').wait()
  expect(news()).toBe('')
  await expect.poll(runningTasks).toBe(0)
  expect(await page.evaluate('notices')).toEqual([expect.stringMatching(/^新闻: 等你回答：.+\n看过了。$/)])
  await page.locator('.automation-card ::-p-text(查看对话)').click()
  await shownIn(page, `按时运行时没有人可以回答，所以命令没有连上 ${testHost}`)
  await press('允许这样做')
  await page.waitForSelector('.approval', { hidden: true })
  await runAgain()
  await expect.poll(news, { timeout: 20_000 }).toBe('今天的新闻')
  await expect.poll(runningTasks, { timeout: 20_000 }).toBe(0) // the next test plays another model
  server.close()
})

test('a failed run is reported, and an interrupted one can be run again', { timeout: 120_000 }, async () => {
  models.play(({ body }) =>
    JSON.stringify(body.messages).includes('坏了')
      ? { status: 401, error: 'bad key' }
      : { text: '数着', stall: true },
  )
  await plan(['坏了', '断了'])
  await page.locator('.automation-card[data-status="failed"] ::-p-text(上次执行失败 · 调度已停止)').wait()
  await expect
    .poll(() => page.evaluate('notices'))
    .toEqual([expect.stringMatching(/^坏了: 坏了：看看今天的订单\n没有完成：.*/)])
  await page.locator('.automation-running').wait()
  await expect.poll(runningTasks).toBe(1)
  await program.kill()

  await restart()
  models.play([{ text: '数完了。' }])
  await openAutomations()
  await page.locator('.automation ::-p-text(执行记录)').click()
  await page.locator('.automation-run[data-status="failed"] ::-p-text(运行被中断)').wait()
  await page.locator('.automation ::-p-text(任务管理)').click()
  await page.locator('.automation-card[data-status="active"] ::-p-text(运行一次)').click()
  await page.locator('.automation-card ::-p-text(已执行 2 次)').wait()
  expect(await count('.automation-card[data-status="active"]')).toBe(1)
})

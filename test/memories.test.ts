import { readdirSync, readFileSync, watch, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import type { ModelRequest, Turn } from './modelService'
import { folder, models, newChat, page, program, restart, say, startChat } from './startChat'
import { chooseMode, register, signIn, signOut } from './user'

const memoryFolder = () => join(program.home, '.quorvel/agent-memory')
const memory = (name: string) => readFileSync(join(memoryFolder(), name), 'utf8')

const goal = '给记账本加上按月统计的页面，再把每个月的合计导出成一张表格，最后写一页使用说明'
const requestText = ({ body }: ModelRequest) => JSON.stringify(body.messages)

/** Plays a task that fails at a command, stays unfinished, and learns a lesson from that. */
function unfinished(asked: ModelRequest): Turn {
  const told = requestText(asked)
  if (told.includes('对以后的任务有用的经验'))
    return {
      text: '[{"category": "best-practice", "summary": "导出表格前先核对合计", "detail": "否则要重做"}]',
    }
  if (!told.includes('call_')) return { calls: [{ name: 'shell-exec', args: { command: 'node export.js' } }] }
  return { calls: [{ name: 'task_incomplete', args: { remaining: [{ step: 1, task: '导出表格' }] } }] }
}

startChat({ folderName: 'jizhang' })
beforeAll(() => writeFileSync(join(folder, 'package.json'), '{"name": "jizhang"}'))

async function begin(text: string, place?: { path: string; name: string }): Promise<void> {
  await newChat(place)
  if (!place) await chooseMode(page, '智能体')
  await say(text)
}
const ended = () =>
  page.waitForFunction(async () => (await hostApi.agent.listRunning()).taskIds.length === 0, { polling: 100 })

test('the next task knows the project, the state of the last task, and its lessons', async () => {
  models.play(unfinished)
  await begin(goal, { path: folder, name: 'jizhang' })
  await page.waitForSelector('.chat ::-p-text(没有完成)')
  await ended()

  models.play([{ text: '我看看。', calls: [{ name: 'no_action_needed', args: { reason: '只是看看' } }] }])
  await begin('把刚才那个项目没做完的部分做完')
  const isWork = (asked: ModelRequest) => requestText(asked).includes('（工作区）')
  await expect.poll(() => models.asked.some(isWork), { timeout: 20_000 }).toBe(true)
  await ended()
  const told = requestText(models.asked.find(isWork)!)
  expect(told).toContain(`- ${folder}（工作区）`)
  expect(told).toContain('未完成任务提醒')
  expect(told).toContain('导出表格前先核对合计')
})

test('a kill while writing loses no memories', async () => {
  models.play(unfinished)
  const writing = new Promise<void>((begun) => {
    const watcher = watch(memoryFolder(), (_event, name) => {
      if (name !== 'goals.json.tmp') return
      watcher.close()
      begun()
    })
  })
  await begin('再看看那个项目', { path: folder, name: 'jizhang' })
  await writing
  await program.kill()
  expect(memory('goals.json')).toContain(goal)
  await restart()
  await page.waitForSelector('.composer')
})

test('a damaged memory file is moved aside, and the others are still used', async () => {
  writeFileSync(join(memoryFolder(), 'lessons.json'), '[{"summary": "半')
  models.play(unfinished)
  await begin(`${goal}，这次写完`, { path: folder, name: 'jizhang' })
  await page.waitForSelector('.chat ::-p-text(没有完成)')
  await ended()
  expect(requestText(models.asked[0]!)).toContain('未完成任务提醒')
  const [kept] = readdirSync(memoryFolder()).filter((name) => name.startsWith('lessons.json.corrupt-'))
  expect(memory(kept!)).toBe('[{"summary": "半')
  expect(readdirSync(memoryFolder())).not.toContain('goals.json.tmp')
  expect(memory('lessons.json')).toContain('导出表格前先核对合计')
})

test('deleting a conversation removes its goals from the memory, but not its project', async () => {
  const last = '，这次写完'
  expect(memory('goals.json')).toContain(last)
  await page.locator('.sidebar [aria-current="true"]').hover()
  await page.locator('[aria-current="true"] [title="删除对话"]').click()
  await page.locator('.conversation-question [data-danger]').click()
  await expect.poll(() => memory('goals.json')).not.toContain(last)
  expect(memory('projects.json')).toContain(folder)
})

test('memories and recent folders are not shared with other accounts', async () => {
  const ask = async () => {
    models.play([{ text: '我看看。', calls: [{ name: 'no_action_needed', args: { reason: '只是看看' } }] }])
    await begin('这个项目现在怎么样', { path: folder, name: 'jizhang' })
    await expect.poll(() => models.asked.length, { timeout: 20_000 }).toBeGreaterThan(0)
    await ended()
    return JSON.stringify(models.asked)
  }
  const memories = /未完成任务提醒|导出表格前先核对合计|叫我阿梅/
  await page.locator('.user-block').click()
  await page.locator('.popup-menu:popover-open ::-p-text(记忆)').click()
  await page.locator('.memory textarea').fill('叫我阿梅')
  await page.locator('.memory button::-p-text(添加)').click()
  await page.locator('.memories ::-p-text(叫我阿梅)').wait()
  await page.locator('.memory [aria-label="返回"]').click()
  expect((await ask()).match(new RegExp(memories, 'g'))).toContain('叫我阿梅')
  await signOut(page)
  await register(page, 'somebody')
  await page.waitForSelector('.composer')
  expect(await page.evaluate(() => hostApi.workspace.getRecent())).toEqual([])
  expect(await ask()).not.toMatch(memories)
})

test('deleting an account deletes its memories, recent folders and drafts', async () => {
  const kept = () => {
    const data = join(program.home, 'data/database')
    const records = readdirSync(data, { recursive: true, withFileTypes: true }).filter((each) =>
      each.isFile(),
    )
    const texts = records.map(({ parentPath, name }) => readFileSync(join(parentPath, name), 'utf8'))
    return [...remembered(), ...texts].join('\n')
  }
  const remembered = () => [
    ...['lessons.json', 'goals.json', 'projects.json'].map(memory),
    readFileSync(join(program.home, 'data/recent-workspaces.json'), 'utf8'),
    readFileSync(join(program.home, 'data/local-cloud/memories.json'), 'utf8'),
  ]
  await signOut(page)
  await signIn(page)
  const session = await page.evaluate(
    async () => (await hostApi.protectedStorage.getAll()).entries.auth_session,
  )
  const { user } = JSON.parse(session!) as { user: { id: string } }
  expect(remembered()).toEqual(Array(5).fill(expect.stringContaining(user.id)))
  await page.locator('.composer textarea').fill('没有发出去的话')
  await expect.poll(kept).toContain('没有发出去的话')
  expect(kept()).toContain('导出表格前先核对合计')
  await page.locator('.user-block').click()
  await page.locator('.popup-menu:popover-open ::-p-text(设置)').click()
  await page.locator('dialog ::-p-text(注销账号)').click()
  await page.locator('dialog ::-p-text(确认注销)').click()
  await page.waitForSelector('.login-submit')
  await expect.poll(kept).not.toMatch(/没有发出去的话|导出表格前先核对合计/)
  expect(remembered().join()).not.toContain(user.id)
})

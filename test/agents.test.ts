import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ended, folder, models, page, press, program, restart, shown, startChat } from './startChat'

startChat({ environment: { QUORVEL_AGENTS_PAGE: '1' } })

const openAgents = () => page.locator('.sidebar-views ::-p-text(智能体)').click()
const inPage = (text: string) => page.locator(`.agents ::-p-text(${text})`)

test('an agent survives a crash, follows its instructions, and asks its user in the chat', async () => {
  await openAgents()
  await shown('还没有创建智能体', '.agents')
  const create = page.locator('.agents button::-p-text(创建智能体)')
  await create.click()
  await page.locator('.agent-editor [placeholder^="例如"]').fill('页面助手')
  await page.keyboard.press('Escape') // the typed text is restored
  await page.waitForSelector('.agent-editor', { hidden: true })
  await create.click()
  await page.locator('.agent-editor [placeholder^="定义"]').fill('标题一律用红色。')
  await page.locator('.agent-editor [type="number"][max]').fill('0.2')
  await shown('🧊 精确', '.agent-editor')
  await page.locator('.agent-approval input').click()
  await page.locator('.agent-editor footer ::-p-text(创建智能体)').click()
  await inPage('手动审批').wait()
  await program.kill()
  await restart()

  await openAgents()
  await inPage('页面助手').wait()
  await inPage('运行').click()
  await page.locator('.agent-run textarea').fill('写一个首页 index.html')
  const write = (path: string) => ({
    calls: [{ name: 'file-write', args: { path, content: '<h1>网店</h1>\n' } }],
  })
  const done = { text: '首页写好了。', calls: [{ name: 'task_complete', args: {} }] }
  models.play([write('index.html'), write('about.html'), done])
  await inPage('开始运行').click()
  await inPage('在对话里等你回答').wait()
  await inPage('去看看').click()
  await press('自定义输入')
  await page.locator('.row-prompt textarea').fill(folder)
  await page.keyboard.press('Enter')
  await shown('等待你的同意')
  expect(existsSync(join(folder, 'index.html'))).toBe(false)
  await press('本次任务都允许')
  await shown('首页写好了。')
  await ended()
  expect(existsSync(join(folder, 'about.html'))).toBe(true)
  const work = models.asked.find(({ body }) => body.tools)!.body
  expect(work).toMatchObject({ temperature: 0.2 })
  expect(JSON.stringify(work.messages)).toContain('标题一律用红色。')
})

test('an agent stops at its maximum number of rounds, and keeps its tags when it is edited', async () => {
  const config = { maxIterations: 2, autoApproveTools: true }
  const fields = { name: '抄写员', tags: ['文案'], config, model: 'auto', provider: 'auto' }
  await page.evaluate((fields) => hostApi.agentManager.create(fields), fields)
  await openAgents()
  await inPage('抄写员').wait()
  await page.locator('.agents [type="search"]').fill('文案')
  await page.waitForFunction(() => document.querySelectorAll('.agents-cards > li').length === 1)
  await page.locator('.agents-cards ::-p-text(编辑)').click()
  await page.locator('.agent-editor [placeholder^="描述"]').fill('只抄不改')
  await page.locator('.agent-editor footer ::-p-text(保存修改)').click()
  await inPage('只抄不改').wait()
  await inPage('文案').wait()

  let rounds = 0
  models.play(({ body: { tools = [] } }) => {
    if (tools.length === 0) return { text: '抄了一些。' }
    const path = `${++rounds}.txt`
    return { calls: [{ name: 'file-write', args: { path, content: '抄\n' } }] }
  })
  await inPage('运行').click()
  await page.locator('.agent-run textarea').fill('把这一章抄成十个文件')
  await inPage('开始运行').click()
  await inPage('没有完成，原因在「对话」里').wait()
  expect(rounds).toBe(2)
})

import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folder, page, program, restart, startChat } from './startChat'
import { openFile, openInEditor, pressKeys, showEditor } from './user'

startChat({ isConnected: false, environment: { QUORVEL_AGENTS_PAGE: '1' } })

const there = (text: string, place = '.agent-files') =>
  page.waitForSelector(`${place} ::-p-text(${text})`, { visible: true })
const offered = (text: string) => page.locator(`.suggest-widget.visible ::-p-text(${text})`).wait()
const press = (text: string) => page.locator(`.agent-files header ::-p-text(${text})`).click()
const answer = (text: string) => page.locator(`dialog footer ::-p-text(${text})`).click()
const stored = (name: string) => readFileSync(join(program.home, 'data/agents', name), 'utf8')
const agents = () =>
  page.evaluate(async () => {
    const answer = await hostApi.agentManager.list()
    return answer.success ? answer.agents : []
  })

async function openEditor(): Promise<void> {
  await page.locator('.sidebar-views ::-p-text(智能体)').click()
  await page.locator('.agents ::-p-text(代码编辑)').click()
}

async function goToEndOf(text: string): Promise<void> {
  await page.locator(`.agent-files .view-line ::-p-text(${text})`).click()
  await page.keyboard.press('End')
}

test('an agent file is checked while typing, and creates the agent when it is saved', async () => {
  await openEditor()
  await press('新建')
  await page.keyboard.type('写作助手')
  await page.keyboard.press('Enter')
  await there('配置有效')
  expect(await agents()).toEqual([])

  await goToEndOf('temperature')
  await page.keyboard.type('e1')
  await there('LSP: 1 个诊断') // the maximum is 2
  await page.keyboard.press('Backspace')
  await page.keyboard.press('Backspace')
  await there('配置有效')
  await goToEndOf('file-read')
  await page.keyboard.press('Enter')
  await page.keyboard.type('- docx')
  await offered('docx-generate')
  await page.keyboard.press('Enter')
  await goToEndOf('tags')
  await pressKeys(page, 'Shift', 'Home')
  await page.keyboard.type('ta')
  await offered('tags')
  await page.keyboard.press('Enter')
  await page.keyboard.type('[]')

  await pressKeys(page, 'Control', 's')
  await page.keyboard.type('X')
  await there('已保存 ', '.agent-files [role="status"]')
  await there('保存 (Ctrl+S)') // the text was changed since
  expect(await agents()).toMatchObject([
    { name: '写作助手', icon: '🤖', config: { enabledTools: ['file-read', 'docx-generate'] } },
  ])
  await press('返回')
  await answer('取消')
  await press('返回')
  await answer('不保存')
  await page.locator('.agents-cards ::-p-text(写作助手)').wait()
  expect(stored('写作助手.vesk')).toContain('  - docx-generate\n')
})

test('a file that differs from its agent is marked, and unsaved text is asked about before leaving', async () => {
  await page.evaluate(async () => {
    const answer = await hostApi.agentManager.list()
    if (answer.success) await hostApi.agentManager.update(answer.agents[0]!.id, { description: '写短句' })
    await hostApi.agentManager.create({ name: '审查' })
  })
  await openEditor()
  await page.locator('.agent-files-list ::-p-text(写作助手)').click()
  await page.locator('.agent-files-other ::-p-text(载入列表里的设置)').click()
  await there('写短句', '.agent-files .view-lines')
  await program.quit()
  await restart()
  await openEditor()
  await page.locator('.agent-files-list ::-p-text(写作助手)').click()
  await there('已恢复上次未保存的改动')

  await press('导入')
  await page.locator('.agent-files-import ::-p-text(审查)').click()
  await answer('取消')
  await there('写作助手.vesk', '.agent-files-open')
  await page.locator('.sidebar-views ::-p-text(技能)').click()
  await answer('保存并关闭')
  await expect.poll(() => stored('写作助手.vesk')).toContain('description: 写短句\n')
})

test('the code editor suggests words from the current text only', async () => {
  writeFileSync(join(folder, 'orders.py'), 'outstanding = 1\n')
  await openInEditor(page, folder)
  await openFile(page, 'orders.py')
  await openEditor()
  await page.locator('.agent-files-list ::-p-text(写作助手)').click()
  await there('写短句', '.agent-files .view-lines')
  await showEditor(page)
  await page.locator('.editor-text').click()
  await pressKeys(page, 'Control', 'End')
  await page.keyboard.type('outs')
  await offered('outstanding')
})

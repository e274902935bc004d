import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ended, folder, models, newChat, page, program, say, shown, startChat } from './startChat'

startChat()

const title = () => page.$eval('.chat-title h1', (title) => title.textContent)

test('an answer that is a document is saved as a Word file', async () => {
  models.play([{ text: `# 请假制度\n\n${'员工请假须提前申请。\n\n'.repeat(40)}` }])
  await say('写一份请假制度')
  await page.waitForSelector('.run-files ::-p-text(请假制度.docx)')
  const written = readdirSync(join(program.home, 'data/quorvel-output'))
  expect(written.map((name) => name.split('.').at(-1)).toSorted()).toEqual(['docx', 'md'])
})

test('a title can be edited, and editing can be cancelled', async () => {
  await page.locator('.chat-title [title="重命名"]').click()
  await page.keyboard.type('随便')
  await page.keyboard.press('Escape')
  expect(await title()).toBe('写一份请假制度')
  await page.locator('.chat-title [title="重命名"]').click()
  await page.keyboard.type('人事')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.sidebar ::-p-text(人事)')
  expect(await title()).toBe('人事')
})

test('stopping ends only the work in the open conversation', async () => {
  models.play(() => ({ text: '正在写', stall: true }))
  for (const name of ['第一件事', '第二件事']) {
    await newChat({ path: folder, name: 'shop' })
    await say(name)
    await shown('正在写')
  }
  await page.locator('.composer-stop').click()
  await shown('已停止')
  await page.locator('.sidebar ::-p-text(第一件事)').click()
  await page.waitForSelector('.composer-stop')
  expect((await page.evaluate(() => hostApi.agent.listRunning())).taskIds).toHaveLength(1)
  await page.locator('.composer-stop').click()
  await ended()
})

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

test('a conversation is shown where the reader has left it', async () => {
  const lines = Array.from({ length: 100 }, (_, at) => `第 ${at} 段${'，比窗口宽'.repeat(20)}`)
  models.play(() => ({ text: lines.join('\n\n') }))
  await newChat()
  await say('长文')
  await shown('第 99 段')
  await ended()
  /** Returns the first visible paragraph. */
  const first = () =>
    page.$eval('.chat-scroller', (scroller) => {
      const { top } = scroller.getBoundingClientRect()
      const paragraphs = [...scroller.querySelectorAll('.row-answer p')]
      return paragraphs.find((each) => each.getBoundingClientRect().top > top)?.textContent
    })
  await page.locator('.chat-scroller').hover()
  await page.mouse.wheel({ deltaY: -1000 })
  await page.waitForSelector('.chat-to-end')
  await page.evaluate(() => new Promise((done) => setTimeout(done, 300))) // until it has stopped scrolling
  const left = await first()
  for (const [elsewhere, text] of [
    ['技能', '技能管理'],
    ['人事', '请假制度'],
  ]) {
    await page.locator(`.sidebar ::-p-text(${elsewhere})`).click()
    await page.waitForSelector(`.main-content ::-p-text(${text})`, { visible: true })
    await page.locator('.sidebar ::-p-text(长文)').click()
    await page.waitForSelector('.chat-to-end', { visible: true })
    await expect.poll(first).toBe(left)
  }
  await page.setViewport({ width: 900, height: 700 })
  await expect.poll(first).toBe(left)
  await page.setViewport(null)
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

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { folder, models, newChat, page, say, shown, startChat } from './startChat'
import { pressKeys } from './user'

startChat()

const draft = () => page.$eval('.composer textarea', ({ value }) => value)
const more = async (entry: string) => {
  await page.locator('[aria-label="更多操作"]').click()
  await page.locator(`.popup-menu ::-p-text(${entry})`).click()
}

test('a scene template fills the composer, and undo restores the typed text', async () => {
  await page.locator('.composer textarea').click()
  await page.keyboard.type('hello')
  await page.locator('.scenes ::-p-text(代码开发)').click()
  await page.locator('.scenes ::-p-text(日常开发)').click()
  await page.locator('.scenes ::-p-text(修复这个bug)').click()
  await page.waitForFunction(() => document.querySelector('textarea')?.value === '修复这个bug')
  await pressKeys(page, 'Control', 'z')
  expect(await draft()).toBe('hello')
})

test('a recorded run is shown as a timeline, and a new task can continue from one of its steps in the same folder', async () => {
  const path = join(folder, 'prices.txt')
  writeFileSync(path, '乌龙 30\n')
  models.play([
    { text: '先看价格。', calls: [{ name: 'file-read', args: { path } }] },
    { text: '乌龙三十。' },
  ])
  await newChat({ path: folder, name: 'shop' })
  await say('看看价格表')
  await shown('乌龙三十。')
  models.play([{ text: '你好。' }])
  await newChat()
  await say('问个好')
  await shown('你好。')

  await more('执行轨迹')
  await page.locator('.runs nav ::-p-text(看看价格表)').click()
  await page.waitForSelector('.timeline li')
  const steps = await page.$$eval('.timeline li strong', (all) => all.map(({ textContent }) => textContent))
  expect(steps).toEqual(expect.arrayContaining(['工具结果', '已回答']))
  const last = (await page.$$('.timeline li')).at(-1)!
  await last.hover()
  await (await last.$('.button'))!.click()
  await page.waitForSelector('.runs', { hidden: true })
  await page.waitForSelector('.sidebar [aria-current]::-p-text(看看价格表)')
  await expect.poll(draft).toMatch(/^看看价格表\n\n【任务回放 · 分叉点 #\d+】\n[^]*prices\.txt[^]*乌龙 30/)
})

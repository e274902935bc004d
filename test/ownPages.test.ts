/*
 * Checks the pages behind the user menu: notices, memories with the lessons learned from votes,
 * and token usage. The tests share one program and build on each other, since the votes go to the
 * answer that the memory test received, and the usage page counts what was spent on it. Additional
 * questions in an earlier test can therefore change the figures that the last one expects.
 */
import { expect, test } from 'vitest'
import { shortCount } from '../src/shared/text/shortCount'
import { models, page, say, shown, startChat } from './startChat'

startChat({ environment: { QUORVEL_SIMULATED_PAYMENT: '1' } }) // shows a notice to new users

const open = async (entry: string) => {
  await page.locator('.user-block').click()
  await page.locator(`.popup-menu ::-p-text(${entry})`).click()
}
const seen = (text: string, place = '.main-content') => shown(text, place)

test('a notice that was read is no longer counted', async () => {
  await page.waitForSelector('.user-block data::-p-text(1)')
  await open('消息')
  await page.locator('.notices button').click()
  await page.waitForSelector('.open-notice')
  // At zero the counter is removed, not shown as 0.
  await page.waitForSelector('.user-block data', { hidden: true })
  await page.locator('::-p-text(返回消息列表)').click()
  await seen('未读 (0)')
})

test('a memory is sent with the next question until it is deleted', async () => {
  await open('记忆与进化')
  await page.locator('.memory textarea').fill('回答要押韵')
  // Leaving the page and coming back must not lose the draft, which is added below without being
  // typed again.
  await open('使用详情')
  await open('记忆与进化')
  await page.locator('.memory-save ::-p-text(添加)').click()
  await seen('（无标题）', '.memories')

  models.play([{ text: '好的。' }])
  await page.locator('.sidebar ::-p-text(新增任务)').click()
  await say('你好，今天天气怎么样？')
  await shown('好的。')
  // Searches the whole request, so the test doesn't depend on where the memory is placed in it.
  expect(JSON.stringify(models.asked.map(({ body }) => body))).toContain('回答要押韵')

  await open('记忆与进化')
  await page.locator('.memories li').hover()
  await page.locator('.memories ::-p-text(删除)').click()
  await page.locator('.dialog footer ::-p-text(删除)').click()
  await seen('还没有记忆')
})

test('a vote on an answer creates a lesson, which can be removed', async () => {
  await page.locator('.sidebar ::-p-text(你好)').click()
  await page.locator('[aria-label="赞"]').click()
  await open('记忆与进化')
  await seen('用户认可', '.lessons')
  await page.locator('.lessons [aria-label="删除"]').click()
  await page.locator('.dialog footer ::-p-text(删除)').click()
  await seen('暂无自动进化的内容')

  await page.locator('.sidebar ::-p-text(你好)').click()
  await page.locator('[aria-label="赞"]').click() // removes the vote, which was stored
  await page.locator('[aria-label="踩"]').click()
  await open('记忆与进化')
  await seen('用户不认可', '.lessons')
  await page.locator('.sidebar ::-p-text(你好)').click()
  // Waits for the stored vote to appear as pressed. A click before that could cast a vote instead
  // of withdrawing it. The lesson must go together with its vote, without being deleted by hand.
  await page.locator('[aria-label="踩"][aria-pressed="true"]').click()
  await open('记忆与进化')
  await seen('暂无自动进化的内容')
})

test('token usage is counted', async () => {
  await open('使用详情')
  await page.waitForSelector('.usage')
  const figures = await page.$$eval('.usage > .figures dd', (all) =>
    all.map(({ textContent }) => textContent),
  )
  const booked = await page.evaluate(
    async () => (await hostApi.billing.stats()) as { data: { totalTokens: number } },
  )
  // Without this check, a program that counted nothing could agree with its page on 0.
  expect(booked.data.totalTokens).toBeGreaterThan(0)
  expect(figures).toEqual([...Array<string>(2).fill(shortCount(booked.data.totalTokens)), '1', '1'])
})

import { expect, test } from 'vitest'
import { models, newChat, page, press, program, restart, say, shown, startChat } from './startChat'
import { reload } from './user'

startChat()

test('an answer that was interrupted by a kill or reload keeps its text and can be requested again', async () => {
  models.play([{ text: '第一句已经写好。', stall: true }])
  await say('讲一讲事件循环')
  await shown('第一句已经写好。')
  await page.waitForFunction(async () =>
    JSON.stringify(await hostApi.database.findAll('conversations')).includes('第一句已经写好。'),
  )
  await program.kill()
  await restart()
  await shown('没有写完')
  await shown('第一句已经写好。')
  expect(await page.$('.chat [aria-label="重新生成"]')).toBeNull()

  models.play([{ text: '第二次，', stall: true }])
  await press('重新回答')
  await shown('第二次，')
  await page.waitForSelector('.chat ::-p-text(没有写完)', { hidden: true })
  await reload(page)
  await shown('没有写完')

  models.play([{ text: '这次写完了。' }])
  await press('重新回答')
  await shown('这次写完了。')
  await page.waitForSelector('.chat ::-p-text(没有写完)', { hidden: true })
  const asked = models.asked[0]!.body.messages.filter(({ role }) => role !== 'system')
  expect(asked).toEqual([{ role: 'user', content: '讲一讲事件循环' }])
})

test('answers in two conversations run in parallel, and stopping one keeps the other', async () => {
  const text = '一二三四五六七八。'.repeat(40)
  models.play(() => ({ text, piecesPerSecond: 20 }))
  for (const question of ['甲问题', '乙问题']) {
    await newChat()
    await say(question)
    await shown('一二三')
  }
  await page.locator('.composer-stop').click()
  await page.waitForSelector('.composer textarea:focus')
  await shown('已停止')
  await page.locator('.sidebar ::-p-text(甲问题)').click()
  await page.waitForFunction((text) => document.querySelector('.markdown')?.textContent === text, {}, text)
  await page.waitForSelector('.composer-stop', { hidden: true })
})

test('an answer that reached the length limit says so and can be continued', async () => {
  await newChat()
  models.play([{ text: '上半篇', isCutOff: true }, { text: '下半篇' }])
  await say('讲一个长故事')
  await shown('没有写完')
  await page.locator('.run-unfinished button').click()
  await shown('下半篇')
  expect(models.asked[1]!.body.messages.slice(1).map(({ content }) => content)).toEqual([
    '讲一个长故事',
    '上半篇',
    '继续',
  ])
})

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import type { RequestMessage, Turn } from './modelService'
import { ended, folder, models, newChat, page, program, restart, say, shown, startChat } from './startChat'
import { chooseMode } from './user'

startChat()
beforeAll(() => writeFileSync(join(folder, 'server.js'), 'listen(4123)\n'))

const done = (text: string): Turn => ({ text, calls: [{ name: 'no_action_needed', args: {} }] })

/** Sends a message, and returns the model requests of its turn. */
async function turn(words: string, ...turns: Turn[]): Promise<RequestMessage[][]> {
  models.play(turns)
  await say(words)
  await shown(turns.at(-1)!.text!)
  await ended()
  return models.asked.map(({ body }) => body.messages)
}

test('each request begins with the complete previous one, also in later turns and after a restart', async () => {
  await newChat({ path: folder, name: 'shop' })
  await chooseMode(page, '智能体')
  const read: Turn = { text: '先看看。', calls: [{ name: 'file-read', args: { path: 'server.js' } }] }
  const requests = await turn('服务在哪个端口？', read, done('在 4123。'))
  requests.push(...(await turn('谢谢', done('不客气。'))))
  const tools = JSON.stringify(models.asked[0]?.body.tools)
  await program.quit()
  await restart()
  await page.waitForSelector('.row-said ::-p-text(谢谢)')
  requests.push(...(await turn('再说一遍端口', done('还是 4123。'))))
  expect(requests).toHaveLength(4)
  for (const [at, request] of requests.slice(1).entries()) {
    const before = requests[at]!
    expect(JSON.stringify(request.slice(0, before.length))).toBe(JSON.stringify(before))
  }
  expect(JSON.stringify(models.asked[0]?.body.tools)).toBe(tools)
  expect(JSON.stringify(requests[3]!.filter(({ role }) => role === 'tool'))).toContain('listen(4123)')
  expect(requests[3]!.at(-1)?.content).toBe('再说一遍端口')
})

test('removed messages are removed for the model, too', async () => {
  await page.$$eval('[aria-label="撤回"]', (buttons) => (buttons.at(-1) as HTMLElement).click())
  await page.waitForSelector('.row-said ::-p-text(再说一遍端口)', { hidden: true })
  const [request = []] = await turn('那主机呢？', done('本机。'))
  const sent = JSON.stringify(request)
  expect(sent).toContain('listen(4123)')
  expect(sent).not.toContain('再说一遍端口')
  expect(sent).not.toContain('还是 4123')
})

test('the model knows the visible part of a stopped answer', async () => {
  models.play([{ text: '从前有座山，', stall: true }])
  await say('讲个故事')
  await shown('从前有座山，')
  await page.locator('.composer-stop').click()
  await ended()
  const [request = []] = await turn('接着讲', done('山里有座庙。'))
  expect(request.at(-2)).toMatchObject({ role: 'assistant', content: '从前有座山，' })
  expect(request.at(-1)?.content).toContain('没有做完')
})

/*
 * Drives the real window through editing, regenerating, withdrawing and restoring messages, while
 * a scripted model supplies the answers and records the requests. The first three tests share one
 * conversation and depend on their order: the second regenerates the answer that the first left
 * behind, and the third brings an earlier answer back. The later tests use conversations of their
 * own, but the last two still need an already stored record, from whose name they take the user's
 * id.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { ended, folder, models, newChat, page, program, say, startChat } from './startChat'
import { reload, shownIn } from './user'

startChat()

/**
 * Limited to the message list because the sidebar can show a question's text too.
 */
const shown = (text: string) => shownIn(page, text, '.chat-messages')
const press = (label: string) => page.locator(`.chat-messages [aria-label="${label}"]`).click()
/**
 * Reads the page at once, without waiting, so a caller first has to wait for a sign that the
 * change has arrived.
 */
const said = () => page.$$eval('.row-said p', (messages) => messages.map(({ textContent }) => textContent))

test('an edited message is answered again, also when it was typed with an input method', async () => {
  models.play([{ text: '甲。' }, { text: '乙。' }])
  await say('第一问')
  await shown('甲。')
  await ended()
  await press('编辑')
  await page.locator('.message-editor textarea').fill('换一问')
  // Browsers report key code 229 for a key that an input method is handling. Such an Enter
  // confirms the typed characters and must leave the editor open. `page.keyboard` would send the
  // ordinary code, so the event is built by hand.
  await page.$eval('.message-editor textarea', (field) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', keyCode: 229, bubbles: true })),
  )
  expect(await page.$('.message-editor')).not.toBeNull()
  await page.keyboard.press('Enter')
  await page.waitForSelector('.row-answer .markdown', { hidden: true })
  expect(await said()).toEqual(['换一问'])

  // After Enter the new question stands without an answer, and this button in its row requests
  // one.
  await page.locator('.row-said ::-p-text(发送)').click()
  await shown('乙。')
  expect(await said()).toEqual(['换一问'])
  expect(models.asked.at(-1)?.body.messages.at(-1)?.content).toBe('换一问')
})

test('an answer is regenerated only once when the button is clicked several times, and the typed text stays', async () => {
  models.play([{ text: '丙。' }])
  await page.locator('.composer textarea').fill('换一问以后')
  // Both clicks happen within one script call. Two clicks from the test would give the page time
  // to react to the first.
  await page.$eval('.chat-messages [aria-label="重新生成"]', (button) => {
    const press = () => (button as HTMLElement).click()
    press()
    press()
  })
  await shown('丙。')
  await ended()
  expect(await said()).toEqual(['换一问'])
  // `play` emptied the list of requests, so this counts just those since the regeneration began.
  expect(models.asked).toHaveLength(1)
  expect(models.asked[0]?.body.messages.filter(({ role }) => role === 'user')).toHaveLength(1)
  expect(await page.$eval('.composer textarea', ({ value }) => value)).toBe('换一问以后')
})

test('the old answer is restored when regenerating fails, or on request', async () => {
  models.play([{ status: 401, error: 'invalid key' }])
  await press('重新生成')
  await page.waitForSelector('.app-toast ::-p-text(原来的还在)')
  await shown('丙。')
  // One of them is the question's former text.
  expect(await page.$$eval('.row-withdrawn', ({ length }) => length)).toBe(2)
  // The reload proves that the kept answer is stored, not merely still on the page.
  await reload(page)
  await shown('丙。')
  // The last withdrawn row holds 乙。, which 丙。 had replaced.
  await (await page.$$('.row-withdrawn button')).at(-1)?.click()
  await shown('乙。')
  expect(await said()).toEqual(['换一问'])
})

test('removing messages undoes their file changes, and both can be restored after a reload', async () => {
  const [old, fresh] = [join(folder, 'old.txt'), join(folder, 'fresh.txt')]
  writeFileSync(old, '旧\n')
  const write = (path: string, content: string) => ({ name: 'file-write', args: { path, content } })
  await newChat({ path: folder, name: 'shop' })
  // A question takes two turns here: one calls the tool, and the next answers the request that
  // carries the tool's result.
  models.play([{ calls: [write(old, '新\n')] }, { text: '第一步好了。' }])
  await say('第一步')
  await shown('第一步好了。')
  await ended()
  models.play([{ calls: [write(old, '更新\n'), write(fresh, '多\n')] }, { text: '第二步好了。' }])
  await say('第二步')
  await shown('第二步好了。')
  await ended()

  // The locator takes the first match, which belongs to 第一步, so both questions are withdrawn.
  // `old` was written twice but counts once, which together with `fresh` makes 2 files.
  await press('撤回')
  const question = await page.waitForSelector('.withdrawal')
  expect(await question?.evaluate(({ textContent }) => textContent)).toContain('2 个文件')
  await page.locator('.withdrawal ::-p-text(撤销修改并撤回)').click()
  await page.waitForSelector('.row-said', { hidden: true })
  // `old` went from 旧 to 新 to 更新 and must return to the state before the first withdrawn question.
  // `fresh` did not exist then, so it has to disappear.
  expect(readFileSync(old, 'utf8')).toBe('旧\n')
  expect(existsSync(fresh)).toBe(false)
  expect(await page.$eval('.composer textarea', ({ value }) => value)).toBe('第一步')

  await reload(page)
  await page.waitForSelector('.sidebar ::-p-text(第一步)')
  await page.waitForSelector('.composer')
  expect(await said()).toEqual([])
  await page.locator('.row-withdrawn button').click()
  await page.locator('dialog ::-p-text(恢复消息和文件)').click()
  await shown('第二步好了。')
  expect([old, fresh].map((path) => readFileSync(path, 'utf8'))).toEqual(['更新\n', '多\n'])
})

test('a question is sent with all earlier messages, including those that were not loaded', async () => {
  // The record's name is URL-encoded and has the user's id before the first slash: `u1%2Fabc`
  // would give `u1`.
  const [record = ''] = readdirSync(join(program.home, 'data/database/conversations'))
  await page.evaluate(
    async (userId) => {
      const messages = Array.from({ length: 130 }, (_, at) => ({
        ...{ id: `m${at}`, role: 'user' as const, content: `第 ${at} 句`, timestamp: at + 1 },
      }))
      const conversation = {
        id: 'long',
        title: '很长的',
        createdAt: 1,
        mode: 'chat',
        messages,
        messageCount: 130,
      }
      // Storing the conversation directly saves asking 130 questions. The event then opens it in
      // the page.
      await hostApi.conversations.change(userId, conversation)
      const detail = { conversationId: 'long' }
      document.dispatchEvent(new CustomEvent('conversation:resume', { detail }))
    },
    decodeURIComponent(record).split('/')[0] ?? '',
  )
  await shown('第 129 句')
  models.play([{ text: '全都记得。' }])
  await say('我最先说了什么？')
  await shown('全都记得。')
  const asked = models.asked.at(-1)!.body.messages.filter(({ role }) => role === 'user')
  expect(asked.map(({ content }) => content)).toContain('第 0 句')
  // The 130 stored messages and the new question.
  expect(asked).toHaveLength(131)
})

test('a citation shows its source, and sources link only to web pages', async () => {
  const [record = ''] = readdirSync(join(program.home, 'data/database/conversations'))
  const [userId = ''] = decodeURIComponent(record).split('/')
  const searchResults = [
    { title: '甲', url: 'https://a.example.org/x', snippet: '讲得清楚' },
    { title: '乙', url: 'file:///etc/passwd' },
  ]
  const answer = {
    ...{ id: 'a', role: 'assistant' as const, content: '先看 [1]，再看 [2]。', timestamp: 2 },
    thinkingBlocks: [{ type: 'search', searchResults }],
  }
  const conversation = {
    ...{ id: 'searched', title: '查过的', createdAt: 1, mode: 'chat' },
    ...{ messages: [answer], messageCount: 1 },
  }
  // The function runs in the page and can't see the test's variables, so they are passed as
  // arguments.
  await page.evaluate(
    async (userId, conversation) => {
      await hostApi.conversations.change(userId, conversation)
      const detail = { conversationId: conversation.id }
      document.dispatchEvent(new CustomEvent('conversation:resume', { detail }))
    },
    userId,
    conversation,
  )
  await (await page.waitForSelector('.ref-citation'))?.hover()
  await page.waitForSelector('.citation-card ::-p-text(讲得清楚)')
  await page.locator('.row-sources button').click()
  await page.waitForSelector('.source-list')
  const links = await page.$$eval('.source-list a', (links) => links.map(({ href }) => href))
  expect(links).toEqual(['https://a.example.org/x'])
  // The second source has a `file:` address and thus no link, but its citation still leads to its
  // entry.
  await page.locator('.ref-citation ::-p-text([2])').click()
  await page.waitForSelector('.search-sidebar ::-p-text(乙)')
})

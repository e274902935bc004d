import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import type { Turn } from './modelService'
import { ended, folder, models, newChat, page, say, startChat } from './startChat'
import { chooseMode } from './user'

startChat()
beforeAll(() => writeFileSync(join(folder, 'index.html'), '<h1>小店</h1>\n'))

const closing = (text: string, name: string, args = {}): Turn => ({ text, calls: [{ name, args }] })
const edit = (oldString: string, newString: string): Turn => ({
  calls: [{ name: 'replace-in-file', args: { filePath: 'index.html', oldString, newString } }],
})

/** Returns how the turn for this message ended, and how many requests it took. */
async function endingOf(words: string, turns: Turn[], isNew = true) {
  if (isNew) {
    await newChat({ path: folder, name: 'shop' })
    await chooseMode(page, '智能体')
  }
  models.play(turns)
  const ending = page.evaluate(
    () =>
      new Promise((resolve) => {
        const stop = hostApi.agent.onEvent((event) => {
          if (event.type !== 'complete') return
          stop()
          resolve(event.data.ending)
        })
      }),
  )
  await say(words)
  const end = await ending
  await ended()
  return { ending: end, requests: models.asked.length }
}

test('a greeting takes one request and a small change two, without a question about the ending', async () => {
  expect(await endingOf('你好', [closing('你好！', 'no_action_needed')])).toEqual({
    ending: { kind: 'answered' },
    requests: 1,
  })
  const turns = [edit('小店', '茶馆'), closing('标题改好了。', 'task_complete')]
  expect(await endingOf('把标题弄成茶馆', turns)).toEqual({ ending: { kind: 'done' }, requests: 2 })
})

test('a false claim causes at most one question, and gets no check mark', async () => {
  const { ending, requests } = await endingOf('把标题弄大一点', [
    { text: '已改成 32px。' },
    { text: '是的。' },
  ])
  expect({ ending, requests }).toEqual({ ending: { kind: 'answered' }, requests: 2 })
})

test('a failed edit is reported with the result, whatever the model says', async () => {
  const done = closing('改好了。', 'task_complete')
  const { ending } = await endingOf('换个标题', [edit('没有这一段', '书店'), done, done])
  expect(ending).toEqual({ kind: 'unfinished', reasons: ['index.html 没有改成'] })
})

test('a question waits for the user, and the reply continues the same task', async () => {
  const need = '标题用什么？'
  const asks = closing(need, 'task_incomplete', { need })
  expect((await endingOf('换个标题', [asks])).ending).toEqual({ kind: 'waiting', need })
  const turns = [edit('茶馆', '书屋'), closing('好了。', 'task_complete')]
  expect((await endingOf('书屋吧', turns, false)).ending).toEqual({ kind: 'done' })
  expect(readFileSync(join(folder, 'index.html'), 'utf8')).toContain('书屋')
  const sent = models.asked[0]?.body.messages.filter(({ role }) => role !== 'system')
  expect(sent?.[0]?.content).toContain('换个标题')
  expect(sent?.at(-1)?.content).toBe('书屋吧')
})

test('work from before a reply does not confirm a false claim', async () => {
  const asks = closing('改好了。副标题用什么？', 'task_incomplete', { need: '副标题用什么？' })
  await endingOf('换个标题', [edit('书屋', '书院'), asks])
  const { ending } = await endingOf('读书的地方', [closing('副标题加好了。', 'task_complete')], false)
  expect(ending).toEqual({ kind: 'answered' })
})

test('a reply lists no files from before it, and still reports earlier failed edits', async () => {
  const asks = closing('写好了首页。', 'task_incomplete', { need: '副标题用什么？' })
  const write = { name: 'file-write', args: { path: 'home.html', content: '<h1>首页</h1>' } }
  await endingOf('做一个首页', [{ calls: [write] }, edit('没有这一段', '书店'), asks])
  const done = closing('好的，不加副标题。', 'task_complete')
  const { ending } = await endingOf('不用副标题', [done, done], false)
  expect(ending).toEqual({ kind: 'unfinished', reasons: ['index.html 没有改成'] })
  const results = await page.$$eval('.result-files', (cards) => cards.map((card) => card.textContent))
  expect(results).toEqual([expect.stringContaining('home.html')])
  const asked = await page.$eval('.run-unfinished[data-past]', (line) => line.textContent)
  expect(asked).toContain('副标题用什么？') // the question that the reply answers
})

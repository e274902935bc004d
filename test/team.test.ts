/*
 * Tests how a team of agents divides a goal among roles that work in turn, and how the user can
 * approve, pause, stop, restart and answer them. The scripted model recognizes from each request
 * which role is speaking and replies with that role's turn, so a test only lists the roles it
 * cares about. What happened is then read from the chat rows below a role's name, from the files
 * in the project folder and from the recorded requests. The program is shared, and the team chosen
 * in the first test stays chosen for those that follow.
 */
import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { Turn } from './modelService'
import { ended, folder, models, newChat, page, press, say, shown, startChat } from './startChat'

startChat()

/**
 * Also used inside a regular expression below, so it must not contain characters with a special
 * meaning there.
 */
const goal = '做一个完整的书店网站：需求、界面设计、首页、购物车和测试都要有'

const write = (name: string, content: string): Turn => ({
  calls: [{ name: 'file-write', args: { path: name, content } }],
})

/** Sets the turns of each role by its name. After its calls, a role reports that it is done. */
function playRoles(turns: Record<string, Turn>) {
  // Answers are computed for each request, because the number of requests before a role's turn
  // isn't fixed. The last message that introduces a role tells who is speaking.
  models.play(({ body: { messages, tools } }) => {
    const begun = messages.findLastIndex(({ content }) => String(content).includes('现在你是「'))
    const [, role = ''] = /现在你是「(.*?)」/.exec(String(messages[begun]?.content)) ?? []
    const turn = turns[role]
    // Roles without a script, and requests that offer no tools, get a short reply without calls,
    // so they don't hold up the team.
    if (!turn || !tools) return { text: '好。' }
    // Only messages since the role was introduced count; otherwise the tool results of an earlier
    // role would make the next one skip its calls. For example, 前端工程师 first gets its `file-write`
    // call, and after the result the text 前端工程师做好了。
    const hasCalled = messages.slice(begun).some(({ role }) => role === 'tool')
    return turn.calls && hasCalled ? { text: `${role}做好了。` } : turn
  })
}

/** Returns the texts below a role's name. */
const partOf = (name: string) =>
  page.$$eval(
    '.chat-messages .row',
    (rows, name) => {
      // The mark is put before each row that begins a role or ends the run, so splitting at it
      // gives one part per role. If a role has worked twice, the later part is returned; if it
      // hasn't appeared, the result is empty.
      const texts = rows.map((row) => (row.matches('.row-role, .row-end') ? '§' : '') + row.textContent)
      return (
        texts
          .join('\n')
          .split('§')
          .findLast((part) => part.includes(name)) ?? ''
      )
    },
    name,
  )

const openTeams = () => page.locator('.composer-tools .button').click()

test('the roles of a team work one after another, and their texts and files are shown under their names', async () => {
  await newChat({ path: folder, name: 'shop' })
  await openTeams()
  await page.locator('.team-popover [role="switch"]').click()
  await page.locator('.team-choices ::-p-text(前端专项)').click()
  playRoles({
    UI设计师: write('style.css', 'body { color: teal }'),
    前端工程师: write('index.html', '<h1>书店</h1>'),
    测试工程师: write('check.md', '- 首页打开'),
  })
  await say(goal)
  // The tester is the last role, so its text means that the other two have finished.
  await shown('测试工程师做好了')
  await ended()
  expect(existsSync(join(folder, 'index.html'))).toBe(true)
  const part = await partOf('前端工程师')
  // `[^]*` also crosses line breaks. The file must be listed directly after the role's name, then
  // the row for writing must follow, and the closing text last.
  expect(part).toMatch(/前端工程师index.html[^]*写入[^]*前端工程师做好了/)
  // The dot stops at a line break, so `style.css` may be mentioned, but not in a row that offers
  // to undo it here.
  expect(part).not.toMatch(/style.css.*撤销|check.md/)
})

test('a role needs consent to delete files, and pausing delays the next role', async () => {
  const old = join(folder, 'old.html')
  writeFileSync(old, '旧')
  playRoles({
    UI设计师: { calls: [{ name: 'file-delete', args: { path: old } }] },
    前端工程师: { text: '前端工程师开工。', stall: true },
  })
  await newChat({ path: folder, name: 'shop' })
  await say(`${goal}，先删掉旧页面`)
  await page.waitForSelector('.row-approval')
  // Pausing while the approval is still open shows that it doesn't interrupt the current role:
  // that one deletes the file and finishes, and only then does the run stand still.
  await page.locator('.composer-hold[aria-label^="暂停"]').click()
  await press('允许')
  await shown('UI设计师做好了')
  expect(existsSync(old)).toBe(false)
  await shown('已暂停', '.run-header')
  await page.locator('.composer-hold[aria-label="继续任务"]').click()
  await shown('前端工程师开工')
  await press('停止')
  await shown('已停止')
  await ended()
  // Stopping the second role must also keep the third from starting.
  expect(await partOf('测试工程师')).toBe('')
  playRoles({ 前端工程师: { text: '前端接着做。' } })
  await say('继续')
  await shown('前端接着做')
  await ended()
  const roles = await page.$$eval('.row-role strong', (names) => names.map((name) => name.textContent))
  // The finished designer isn't repeated. The developer appears once for the stopped attempt and
  // once for the resumed one, and then the tester gets its turn.
  expect(roles).toEqual(['UI设计师', '前端工程师', '前端工程师', '测试工程师'])
})

test('a team whose roles all fail has failed, and can be restarted', async () => {
  models.play([{ status: 401, error: 'bad key' }])
  await newChat({ path: folder, name: 'shop' })
  await say(goal)
  await shown('没有完成')
  expect(await partOf('UI设计师')).toMatch(/没有完成[^]*密钥/)
  await shown('打开 API 设置')
  playRoles({ UI设计师: { text: '这次好了。' } })
  await press('重新开始')
  await shown('这次好了')
  await ended()
})

test('a message that needs no team is answered by a single agent', async () => {
  // The request that asks which members have something to do gets an empty list. Every other
  // request gets the plain answer, so no role's name may appear.
  models.play(({ body: { messages } }) => ({
    text: JSON.stringify(messages).includes('哪些成员有事要做') ? '{"roles": []}' : '不客气！',
  }))
  await newChat({ path: folder, name: 'shop' })
  await say('谢谢')
  await shown('不客气！')
  await ended()
  expect(await page.$('.row-role')).toBeNull()
})

test('a team reports work that all roles have left open, and the next task is not told about removed messages', async () => {
  await newChat({ path: folder, name: 'shop' })
  const tasks = [{ task: '接上支付', why: '没有密钥' }]
  playRoles({ 前端工程师: { text: '还差支付。', calls: [{ name: 'task_incomplete', args: { tasks } }] } })
  await say(goal)
  await shown('接上支付：没有密钥', '.run-unfinished')
  // The second attempt leaves a file and messages that name it. Taking the message back with its
  // changes must remove both, which the checks on the folder and on the last request confirm.
  playRoles({ 前端工程师: write('cart.html', '<h1>购物车</h1>') })
  await press('重新开始')
  await shown('前端工程师做好了')
  await ended()
  await page.locator('[aria-label="撤回"]').click()
  await page.locator('dialog ::-p-text(撤销修改并撤回)').click()
  await page.waitForSelector('.row-said', { hidden: true })
  playRoles({ 前端工程师: { text: '前端工程师重来。', stall: true } })
  await page.locator('.composer-send').click() // the removed text is in the composer again
  await shown('前端工程师重来')
  expect(existsSync(join(folder, 'cart.html'))).toBe(false)
  expect(JSON.stringify(models.asked.at(-1)!.body)).not.toContain('cart.html')
  await page.locator('.composer-stop').click()
  await ended()
})

test('a role gets the reply to its question, and the others go on after it', async () => {
  await newChat({ path: folder, name: 'shop' })
  const need = '请选一种颜色'
  playRoles({ UI设计师: { text: '先定颜色。', calls: [{ name: 'task_incomplete', args: { need } }] } })
  await say(goal)
  await shown(need)
  // An open question holds up the team, so the next role must not have begun.
  expect(await partOf('前端工程师')).toBe('')
  playRoles({ UI设计师: { text: '就用绿色。' }, 前端工程师: write('index.html', '<h1>绿色书店</h1>') })
  await say('绿色')
  await shown('前端工程师做好了')
  await ended()
  // The designer's answer can only be in a request sent after it, so this is one that a later role
  // gets. As JSON it is a single line, which lets `.*` span several messages and check the order
  // of goal, question and reply.
  const request = models.asked.find(({ body }) => JSON.stringify(body).includes('就用绿色'))!.body
  expect(JSON.stringify(request)).toMatch(new RegExp(`${goal}.*${need}.*绿色`))
})

test('the user’s own agent works alone, with its instructions and only its tools', async () => {
  await newChat({ path: folder, name: 'shop' })
  await page.locator('.mode-dropdown-trigger').click()
  await page.locator('.mode-dropdown-panel ::-p-text(新建智能体)').click()
  await page.locator('.agent-editor [placeholder^="例如"]').fill('审查员')
  await page.locator('.agent-editor [placeholder^="定义"]').fill('你只看正确性。')
  await page.locator('.agent-tools label[title="file-read"]').click()
  await page.locator('::-p-text(创建智能体)').click()
  await page.waitForSelector('.agent-editor', { hidden: true })
  await page.locator('.mode-dropdown-trigger').click()
  await page.locator('.agent-item ::-p-text(审查员)').click()
  models.play([{ text: '没有问题。' }])
  await say('看看 index.html 有没有问题')
  await shown('没有问题。')
  await ended()
  // Requests without tools are passed over, since they can't show which tools the agent was given.
  const { messages, tools = [] } = models.asked.find(({ body }) => body.tools)!.body
  expect(JSON.stringify(messages)).toContain('你只看正确性。')
  expect(tools.map(({ function: { name } }) => name)).toContain('file-read')
  expect(tools.map(({ function: { name } }) => name)).not.toContain('file-write')
})

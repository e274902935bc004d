/*
 * Drives the sidebar of one running program that the tests share, so their order matters. The
 * first test stores 27 conversations through the host API, reloads the page and deletes a folder
 * with its two conversations. The second relies on the 25 that are left and deletes them, and the
 * third only reads the navigation entries. Counts are taken from the rendered rows, not from the
 * stored data.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { Program } from './program'
import { register, reload } from './user'

let program: Program

beforeAll(async () => {
  program = await Program.start()
  await register(program.page)
})
afterAll(() => program.discard())

/**
 * Counts matching rows at the moment of the call, so callers poll it after a click. The callbacks
 * run in the page, where variables of the test don't exist; that is why the text is also passed as
 * an argument.
 */
const rows = (text: string) =>
  program.page.$$eval(
    '.sidebar-rows .list-row > button:first-child',
    (buttons, text) => buttons.filter(({ textContent }) => textContent.includes(text)).length,
    text,
  )

test('all conversations are listed, and deleting a folder deletes only its own conversations', async () => {
  const { page } = program
  await keepConversations({ loose: 25, inFolder: 2 })
  await reload(page)
  await page.locator('.sidebar ::-p-text(更早的 5 个任务)').wait()
  // The wait above ensures that the list is rendered. It shows 20 of the 25 loose conversations
  // and keeps the other 5 behind the entry that is clicked next.
  expect(await rows('散落')).toBe(20)
  await page.locator('.sidebar ::-p-text(更早的 5 个任务)').click()
  await expect.poll(() => rows('散落')).toBe(25)

  await page.locator('.sidebar ::-p-text(工作空间)').click()
  // The folder's own row counts too, because its name contains the same text: 1 folder + 2
  // conversations = 3.
  await expect.poll(() => rows('小店')).toBe(3)
  await page.locator('.sidebar .list-row::-p-text(小店网站)').hover()
  await page.locator('[title="删除工作空间"]').click()
  await page.locator('.conversation-question ::-p-text(及其下 2 个任务？)').wait()
  await page.locator('.conversation-question [data-danger]').click()
  await page.locator('.sidebar ::-p-text(暂无工作空间)').wait()
  expect(await rows('散落')).toBe(25)
  expect(await page.evaluate(() => hostApi.workspace.getRecent())).toEqual([])
})

test('before all tasks are deleted, the user is told their number', async () => {
  const { page } = program
  await page.locator('.sidebar ::-p-text(清除所有任务)').click()
  await page.locator('.conversation-question ::-p-text(删除全部 25 个对话)').wait()
  // Escape must cancel without deleting. The count is read only after the question has gone.
  await page.keyboard.press('Escape')
  await page.waitForSelector('.conversation-question', { hidden: true })
  expect(await rows('散落')).toBe(25)
  await page.locator('.sidebar ::-p-text(清除所有任务)').click()
  await page.locator('.conversation-question [data-danger]').click()
  await page.locator('.sidebar ::-p-text(暂无任务)').wait()
})

test('the agents page is hidden unless it is turned on', async () => {
  const entries = await program.page.$$eval('.sidebar-views button', (buttons) =>
    buttons.map(({ textContent }) => textContent),
  )
  expect(entries).toEqual(['新增任务', '编辑器', '技能', '自动化', '插件'])
})

function keepConversations(counts: { loose: number; inFolder: number }): Promise<void> {
  return program.page.evaluate(async ({ loose, inFolder }) => {
    const { auth_session: session = '' } = (await hostApi.protectedStorage.getAll()).entries
    const { user } = JSON.parse(session) as { user: { id: string } }
    // The id is derived from the title, for example `conv-散落 7`, so each title needs its own
    // number.
    const keep = (title: string, at: number, workspacePath?: string) =>
      hostApi.conversations.change(user.id, {
        id: `conv-${title}`,
        title,
        mode: 'chat',
        createdAt: at,
        workspacePath,
        messages: [{ id: 'u', role: 'user', content: title, timestamp: at }],
        messageCount: 1,
      })
    for (let at = 1; at <= loose; at++) await keep(`散落 ${at}`, at)
    for (let at = 1; at <= inFolder; at++) await keep(`小店 ${at}`, at, '/work/小店网站')
    await hostApi.workspace.addRecent('/work/小店网站', '小店网站')
  }, counts)
}

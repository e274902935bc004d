/*
 * Plays scripted model replies to the running program and checks, through its page, what the user
 * can do about a task's effects. One test follows edits of a file from the tool calls to the
 * merged diff and its undo; the other follows a hanging command to its replacement. Shell scripts
 * named `npm` and `pnpm` decide how the install behaves. Their folder must exist before startChat
 * receives the PATH, while the scripts themselves are written in a hook.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { folder, models, newChat, page, say, startChat } from './startChat'

const programs = mkdtempSync(join(tmpdir(), 'programs-'))

beforeAll(() => {
  const addProgram = (name: string, script: string) =>
    writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 })
  // `$$` is the shell's process id, and `exec` lets sleep take over that id, so npm.pid names the
  // very process that hangs.
  addProgram('npm', 'echo $$ > npm.pid; exec sleep 300')
  // A process that has ended may still be listed for a while.
  const looks = 'grep -qs "^State:.[RSD]" /proc/$(cat npm.pid)/status'
  // npm.pid is looked up in the current folder. A zombie (state Z) is not matched and therefore
  // counts as ended.
  addProgram('pnpm', `${looks} && echo "still running" || echo "ended $(pwd)"`)
})
afterAll(() => rmSync(programs, { recursive: true }))
// The scripts' folder comes first so that they win over installed programs; the rest of PATH still
// supplies `sleep`, `grep` and `cat`.
startChat({ environment: { PATH: programs + delimiter + process.env.PATH } })

async function begin(goal: string): Promise<void> {
  await newChat({ path: folder, name: 'shop' })
  await say(goal)
}

test('three edits of a file are merged into one change, and one click restores the first text', async () => {
  const path = join(folder, 'prices.ts')
  const before = Array.from({ length: 60 }, (_, at) => `export const price${at} = ${at}\n`).join('')
  writeFileSync(path, before)
  const edit = (oldString: string, newString: string) => ({
    calls: [{ name: 'replace-in-file', args: { filePath: path, oldString, newString } }],
  })
  models.play([
    { calls: [{ name: 'file-read', args: { path } }] },
    edit('price10 = 10', 'price10 = 100'),
    edit('price20 = 20\n', 'price20 = 200\nexport const more = 1\n'),
    edit('export const price40 = 40\n', ''),
    { text: '价格改好了。' },
  ])
  await begin('改三个价格')
  await page.locator('.file-changes ::-p-text(文件修改)').click()
  await page.locator('.file-diff-card ::-p-text(prices.ts)').click()
  await page.waitForSelector('.diff-view')
  const rows = await page.$$eval('.diff-view > div', (rows) =>
    rows.map(({ children }) => [...children].map(({ textContent }) => textContent).join(' ')),
  )
  expect(rows).toEqual([
    '1-10  ⋯ 未修改 10 行（原 1-10）',
    '11 - export const price10 = 10',
    '11 + export const price10 = 100',
    '12-20  ⋯ 未修改 9 行（原 12-20）',
    '21 - export const price20 = 20',
    '21 + export const price20 = 200',
    '22 + export const more = 1',
    '22-40  ⋯ 未修改 19 行（原 22-40）',
    '41 - export const price40 = 40',
    '42-60  ⋯ 未修改 19 行（原 42-60）',
  ])
  await page.locator('.file-diff-card [title="撤销此修改"]').click()
  await page.waitForSelector('.file-diff-card ::-p-text(已恢复到修改前的版本)')
  expect(readFileSync(path, 'utf8')).toBe(before)
})

test('an install that hangs is stopped before the suggested alternative runs in the same folder', async () => {
  mkdirSync(join(folder, 'app'))
  writeFileSync(join(folder, 'app/package.json'), '{"dependencies": {"left-pad": "1.3.0"}}')
  models.play([
    { calls: [{ name: 'shell-exec', args: { command: 'cd app && npm install' } }] },
    { text: '那就先不装。' },
  ])
  await begin('装好依赖')
  const offer = await page.waitForSelector('.command-fixes ::-p-text(继续下一步)', { visible: true })
  await offer?.click()
  await page.locator('.command-fixes li button').click()
  const printed = await page.waitForSelector('.fix-outcome pre')
  // The script would print "still running" if npm's sleep had survived, and another path if it ran
  // outside `app`.
  expect(await printed?.evaluate(({ textContent }) => textContent)).toBe(`ended ${join(folder, 'app')}`)
  await page.waitForSelector('.row-tool ::-p-text(已跳过)')
})

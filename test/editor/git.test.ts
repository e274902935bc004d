import { execFileSync } from 'node:child_process'
import { chmodSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { beforeAll, expect, test } from 'vitest'
import { page, program, startChat } from '../startChat'
import { chooseInMenu, choosePlace, openFolder, openInEditor, showEditor } from '../user'

startChat({ isConnected: false })

let repository: string
/** The opened subfolder of the repository. */
let folder: string
const git = (...args: string[]) => execFileSync('git', args, { cwd: repository, encoding: 'utf8' })
const write = (name: string, text: string) => writeFileSync(join(repository, name), text)

beforeAll(async () => {
  repository = join(program.home, '商店 a')
  folder = join(repository, '应用')
  mkdirSync(join(folder, '应用'), { recursive: true })
  git('init', '-q', '-b', 'main')
  git('config', 'user.name', '张伟')
  git('config', 'user.email', 'zhang@a.test')
  for (const name of ['价格.txt', '应用/价格.txt', '应用/旧 名.txt', '应用/[id].txt', '应用/i.txt'])
    write(name, '第一版')
  git('add', '-A')
  git('commit', '-qm', '第一版')
  git('branch', '功能/优惠券')
  await openInEditor(page, folder)
  await page.locator('[aria-label="源代码管理"]').click()
  await page.waitForSelector('.git-panel ::-p-text(工作区干净，无更改)')
})

/** Returns the status letter and path of each row. */
const shownFiles = () =>
  page.$$eval('.git-changes .list-row', (rows) =>
    rows.map((row) => `${row.querySelector('i')?.textContent} ${row.querySelector('button')?.title}`).sort(),
  )

/** Returns the same from git's output; partly staged files are listed with the staged ones. */
function filesFromGit(): string[] {
  const parts = git('status', '--porcelain', '-z', '-u').split('\0')
  const nameOf = (path = '') => relative(folder, join(repository, path))
  const files: string[] = []
  while (parts[0]) {
    const entry = parts.shift()!
    const letter = entry.startsWith('??') ? 'U' : entry.trim()[0]
    const path = nameOf(entry.slice(3))
    files.push(`${letter} ${letter === 'R' ? `${nameOf(parts.shift())} → ` : ''}${path}`)
  }
  return files.sort()
}

async function panelAgrees(count: number): Promise<void> {
  await expect.poll(filesFromGit).toHaveLength(count)
  await expect.poll(shownFiles).toEqual(filesFromGit())
}

const row = (title: string) => `.git-changes .list-row:has(> [title="${title}"])`
/**
 * Presses a button of a row. Buttons are only visible under the pointer, and rows move after each click, so finding and
 * clicking happen in one step.
 */
async function press(title: string, action: string): Promise<void> {
  await page.waitForFunction(
    (place) => {
      const button = document.querySelector<HTMLElement>(place)
      button?.click()
      return button !== null
    },
    {},
    `${row(title)} [aria-label="${action}"]`,
  )
}

test('the panel matches git’s status while files are staged, unstaged, discarded and committed', async () => {
  for (const name of ['价格.txt', '应用/价格.txt', '应用/[id].txt', '应用/i.txt', '应用/ 新 增.txt'])
    write(name, '第二版')
  git('mv', '应用/旧 名.txt', '应用/新 名.txt')
  await panelAgrees(6)

  await press('[id].txt', '查看更改')
  await page.waitForSelector('.git-patch [data-kind="+"]::-p-text(第二版)')
  await page.keyboard.press('Escape')
  await page.waitForSelector('.git-patch', { hidden: true })

  await press('[id].txt', '暂存')
  await press(' 新 增.txt', '暂存')
  await press('旧 名.txt → 新 名.txt', '取消暂存')
  const staged = () => git('diff', '--staged', '--name-only', '-z').split('\0').filter(Boolean)
  await expect.poll(staged).toEqual(['应用/ 新 增.txt', '应用/[id].txt'])
  await panelAgrees(7)

  await press('价格.txt', '丢弃更改')
  await page.locator('dialog ::-p-text(丢弃更改)').click()
  await panelAgrees(6)
  expect(readFileSync(join(folder, '价格.txt'), 'utf8')).toBe('第一版')
  expect(readFileSync(join(repository, '价格.txt'), 'utf8')).toBe('第二版')

  await page.locator('[aria-label="提交消息"]').fill('第二版："新" 的 $价格')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.git-commit ::-p-text(第二版："新" 的 $价格)')
  expect(git('show', '--format=%s', '--name-only', '-z').split('\0').filter(Boolean)).toHaveLength(3)
  await panelAgrees(4)
})

test('an open file follows the branch, and discarding a change also discards the typed text', async () => {
  git('add', '-A')
  git('commit', '-qm', '其余')
  // Git's own files are above the opened folder, so they aren't watched.
  await page.locator('.git-panel [aria-label="刷新"]').click()
  await page.waitForSelector('.git-panel ::-p-text(工作区干净，无更改)')
  write('应用/i.txt', '没有提交')
  await page.locator(row('i.txt')).click()
  const text = () => page.$eval('.monaco-editor .view-lines', (lines) => lines.textContent)
  await expect.poll(text).toBe('没有提交')
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.type('！')
  await press('i.txt', '丢弃更改')
  await page.locator('dialog ::-p-text(丢弃更改)').click()
  await expect.poll(text).toBe('第二版')

  await page.locator('.status-bar ::-p-text(main)').click()
  await page.locator('.status-menu ::-p-text(功能/优惠券)').click()
  await page.waitForSelector('.status-bar ::-p-text(功能/优惠券)')
  await expect.poll(text).toBe('第一版')
  expect(git('branch', '--show-current').trim()).toBe('功能/优惠券')
})

test('a merge includes no other changes, and can be aborted when no conflicts are left', async () => {
  git('reset', '-q', '--hard')
  write('应用/i.txt', '我们的')
  git('commit', '-qam', '我们的')
  git('switch', '-q', 'main')
  write('应用/i.txt', '他们的')
  git('commit', '-qam', '他们的')
  const begin = async () => {
    expect(() => git('merge', '功能/优惠券')).toThrow()
    await page.waitForSelector('.git-unfinished ::-p-text(改好有冲突的文件)')
  }
  await begin()
  write('应用/i.txt', '他们的')
  git('add', '-A')
  await page.waitForSelector('.git-unfinished ::-p-text(提交就能完成它)')
  await page.locator('.git-unfinished ::-p-text(放弃合并)').click()
  await page.locator('dialog ::-p-text(放弃合并)').click()
  await page.waitForSelector('.git-unfinished', { hidden: true })

  await begin()
  write('应用/i.txt', '大家的')
  write('价格.txt', '还没想好')
  write('应用/草稿.txt', '还没写完')
  await page.locator('.git-commit-box [data-kind="primary"]').click()
  await page.waitForSelector('.git-unfinished', { hidden: true })
  expect(git('log', '-1', '--format=%p %s')).toMatch(/^\w+ \w+ Merge branch/)
  expect(git('show', 'HEAD:应用/i.txt')).toBe('大家的')
  await panelAgrees(2)
})

test('a commit that a hook refuses can be repeated with corrected files, and keeps the next message', async () => {
  const hook = join(repository, '.git/hooks/pre-commit')
  writeFileSync(
    hook,
    '#!/bin/sh\n! git grep --cached -l 还没 || { echo 请先写完：还没写完的内容不能提交，提交之前请检查每一个文件，把没有写完的地方补上，然后再试一次。 >&2; exit 1; }\nsleep 1\n',
  )
  chmodSync(hook, 0o755)
  const commit = async () => {
    await page.waitForSelector('.git-commit-box > button:enabled') // the last commit has ended
    await page.locator('[aria-label="提交消息"]').click()
    await page.keyboard.press('Enter')
  }
  await page.locator('[aria-label="提交消息"]').fill('草稿')
  await commit()
  await page.waitForSelector('.app-toast ::-p-text(请先在“问题”面板里信任这个文件夹)')
  await page.locator('.workspace-body ::-p-text(问题)').click()
  await page.locator('::-p-text(信任此文件夹)').click()
  await page.waitForSelector('::-p-text(不再信任)')
  await commit()
  await page.waitForSelector('.app-toast[data-long] ::-p-text(请先写完)')
  await page.locator('.app-toast [aria-label="关闭"]').click()
  await page.waitForSelector('.app-toast', { hidden: true })
  write('应用/草稿.txt', '写完了')
  write('价格.txt', '想好了')
  await commit()
  await page.locator('[aria-label="提交消息"]').fill('下一次')
  await page.waitForSelector('.git-commit ::-p-text(草稿)')
  await page.waitForSelector('.git-commit-box > button:enabled')
  expect(await page.$eval('[aria-label="提交消息"]', (field) => (field as HTMLTextAreaElement).value)).toBe(
    '下一次',
  )
  await page.locator('[aria-label="提交消息"]').fill('')
  expect(git('show', 'HEAD:应用/草稿.txt')).toBe('写完了')
  rmSync(hook)
})

test('a repository can be cloned from the side bar, and opens in the editor', async () => {
  await page.locator('.sidebar .list-row::-p-text(工作空间)').hover()
  await page.locator('[aria-label="添加工作空间"]').click()
  await page.locator('::-p-text(克隆 Git 仓库)').click()
  await page.locator('dialog [placeholder="输入 Git 仓库 URL..."]').fill(repository)
  await page.keyboard.press('Enter')
  mkdirSync(join(program.home, '副本'))
  await choosePlace(page, join(program.home, '副本'))
  await page.waitForSelector(`.sidebar [title="${join(program.home, '副本/商店 a')}"]`)
  expect(readFileSync(join(program.home, '副本/商店 a/应用/i.txt'), 'utf8')).toBe(
    git('show', 'HEAD:应用/i.txt'),
  )
  await page.waitForSelector('.main-content ::-p-text(副本/商店 a)')
})

test('a folder becomes a repository, and its first commit has the requested author', async () => {
  repository = join(program.home, '账本')
  folder = repository
  mkdirSync(folder)
  write('一月.txt', '100')
  write('二月.txt', '200')
  await showEditor(page)
  await chooseInMenu(page, '文件', '关闭文件夹')
  await openFolder(page, folder)
  await page.locator('::-p-text(初始化 Git 仓库)').click()
  await panelAgrees(2)
  await press('一月.txt', '暂存')
  await press('二月.txt', '暂存')
  await press('二月.txt', '取消暂存')
  await panelAgrees(2)
  await page.locator('[aria-label="提交消息"]').fill('一月')
  await page.keyboard.press('Enter')
  await page.locator('dialog [placeholder="姓名"]').fill('李娜')
  await page.keyboard.press('Enter')
  await page.locator('dialog [placeholder="name@example.com"]').fill('li@a.test')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.git-commit ::-p-text(李娜)')
  await panelAgrees(1)

  await page.locator(row('二月.txt')).click()
  await page.waitForSelector('.editor-tab[data-active] ::-p-text(二月.txt)') // a file of the previous test is still open
  await page.locator('.monaco-editor .view-lines').click()
  await page.keyboard.type('今')
  await page.locator('[aria-label="提交消息"]').fill('二月')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.git-commit ::-p-text(二月)')
  expect(git('show', 'HEAD:二月.txt')).toContain('今')
})

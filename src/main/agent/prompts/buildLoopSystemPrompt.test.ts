/*
 * Checks which sections a task's system prompt contains, by building it from an empty state with a
 * few fields replaced and searching for telling phrases. The temporary folder is a tiny project
 * with an empty subfolder, for the tests in which the workspace matters.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { getAppRoot } from '../../base/program/appFolders'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { buildLoopSystemPrompt } from './buildLoopSystemPrompt'

let folder = ''
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'prompt-'))
  mkdirSync(join(folder, 'empty'))
  writeFileSync(join(folder, 'package.json'), '{"name": "shop"}')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

/**
 * The given fields come last, so they also replace the default goal and category.
 */
const prompt = (state: Partial<AgentState>) =>
  buildLoopSystemPrompt({ ...emptyState(), goal: '给商店加购物车', category: 'tool-task', ...state })

// Each row has a goal, the phrases it needs and a pattern of those it must not get. The last goal
// is a question, so the rules for work are absent.
test.each([
  ['给商店加购物车', ['默认动手解决', '验证器驱动'], /Bug 修复专用流程|新建项目目录结构/],
  ['修复登录报错', ['默认动手解决', 'Bug 修复专用流程'], /新建项目目录结构/],
  ['用 vue 创建一个待办应用', ['新建项目目录结构', '（Vue/Vite 项目）'], /Bug 修复专用流程/],
  ['这个项目为什么会报错？', ['工具调用格式'], /默认动手解决|验证器|任务类型要点|Bug 修复专用流程/],
])('"%s" gets the rules that it needs, and no others', async (goal, needed, others) => {
  const text = await prompt({ goal })
  for (const rule of needed) expect(text).toContain(rule)
  expect(text).not.toMatch(others)
  // A section left out must leave no trace: neither a printed value nor a wider gap.
  expect(text).not.toMatch(/undefined|false|\n{3}/)
  const numbers = [...text.matchAll(/^(\d+)\. \*\*/gm)].map(([, number]) => Number(number))
  // The numbered rules must count up from 1 without gaps, whichever of them are included.
  expect(numbers).toEqual(numbers.map((_, at) => at + 1))
})

test('a document is written by the rules of documents', async () => {
  expect(await prompt({ goal: '写一份报告', category: 'doc-gen' })).toContain('任务类型要点（doc-gen）')
})

test('the project and the folders are named once each', async () => {
  const place = { workspacePath: folder, allowedPaths: [folder, '/other'], goal: '修复 package.json 报错' }
  const text = await prompt(place)
  // The workspace is also among the allowed paths but is listed once.
  expect(text).toContain(`均可直接读写）：\n- ${folder}（工作区）\n- /other\n`)
  expect(text.match(/### 文件: package.json/g)).toHaveLength(1)
  expect(text).toContain('预览：package.json')
  expect(text).not.toContain('应用自身目录')
  expect(await prompt({ workspacePath: join(getAppRoot()!, 'src') })).toContain('当前工作区是应用自身目录')
})

test('an empty workspace shows no project', async () => {
  expect(await prompt({ workspacePath: join(folder, 'empty') })).not.toContain('项目真实结构')
})

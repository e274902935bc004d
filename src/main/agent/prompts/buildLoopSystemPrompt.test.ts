import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { PlanStep } from '../../../shared/agent/work'
import { getAppRoot } from '../../base/program/appFolders'
import { emptyState } from '../task/state/AgentState'
import { buildLoopSystemPrompt } from './buildLoopSystemPrompt'
import { buildWorkspaceSummary } from './buildWorkspaceSummary'

let folder = ''
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'prompt-'))
  mkdirSync(join(folder, 'empty'))
  writeFileSync(join(folder, 'package.json'), '{"name": "shop"}')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const step = (status: PlanStep['status'], more: Partial<PlanStep> = {}): PlanStep => ({
  description: '写接口',
  status,
  ...more,
})
const tool = {
  name: 'file-read',
  description: '读取文件\n\n【调用示例】',
  input_schema: { type: 'object', properties: { path: {} } },
}
const prompt = (plan: PlanStep[] = [], state = {}) =>
  buildLoopSystemPrompt({ ...emptyState(), goal: '给商店加购物车', ...state }, plan, [tool])

test('the plan shows what is done and what comes next, with its proof', async () => {
  const text = await prompt([
    step('done'),
    step('failed', { actions: ['建表', '写路由'], verification: '测试通过' }),
    step('pending'),
  ])
  expect(text).toContain(
    '当前步骤「写接口」具体操作：\n1. 建表\n2. 写路由\n验收标准（必须客观达成才算完成本步）：测试通过',
  )
  expect(text).toContain(
    '（共 3 步）===\n✅ 步骤 1: 写接口\n⏳ 步骤 2: 写接口（验收：测试通过）\n⏸ 步骤 3: 写接口\n',
  )
  expect(await prompt([step('done')])).not.toMatch(/⏳ 步骤/)
})

test('a task without a plan is told its goal once, and the tools in short', async () => {
  const text = await prompt([{ description: '给商店加购物车', status: 'running' }])
  expect(text.split('给商店加购物车')).toHaveLength(2)
  expect(text).toContain('可用工具：\n- file-read: 读取文件\n\n(请参考初始提示)')
  expect(text).toContain('本轮行动目标（按优先级选择，必须优先执行）：（首次执行，按计划推进）')
  expect(text).not.toMatch(/门禁明细|Bug 修复专用流程|工作区路径|undefined/)
  expect(text.match(/^\d+(\.1)?\. \*\*|^3\.1 \*\*/gm)).toHaveLength(21)
})

test('a question is spared the rules of work that changes something', async () => {
  const text = await prompt([], { goal: '这个项目为什么会报错？', category: 'code-task' })
  expect([...text.matchAll(/^([\d.]+?)\.? \*\*/gm)].map(([, number]) => number)).toEqual([
    '0',
    '2',
    '3',
    '3.1',
    '4',
    '5',
    '9',
  ])
  expect(text).not.toMatch(/任务类型要点|Bug 修复专用流程/)
})

test('the project and the folders are named once each', async () => {
  const place = { workspacePath: folder, allowedPaths: [folder, '/other'], goal: '修复 package.json 报错' }
  const text = await prompt([], place)
  expect(text).toContain(`均可直接读写）：\n- ${folder}\n- /other\n`)
  expect(text).toContain('### 文件: package.json')
  expect(text).toContain('预览：package.json')
  expect(text).toContain('Bug 修复专用流程')
  expect(text).not.toContain('应用自身目录')
  expect(await prompt([], { workspacePath: join(getAppRoot()!, 'src') })).toContain(
    '当前工作区是应用自身目录',
  )
})

test.each([
  ['empty', '帮我新建一个待办应用', false],
  ['.', '帮我新建一个待办应用', true],
  ['.', '修复登录', true],
])('the workspace "%s" is summed up for "%s": %s', async (name, goal, isThere) => {
  expect((await buildWorkspaceSummary(goal, join(folder, name))).includes('项目目录摘要')).toBe(isThere)
})

import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { PlanStep, ToolExecutionRecord } from '../../../../shared/agent/work'
import { type AgentState, emptyState } from '../../task/state/AgentState'
import { buildFinalResultText } from './buildFinalResultText'

const folder = mkdtempSync(join(tmpdir(), 'final-'))
afterAll(() => rmSync(folder, { recursive: true }))

const call: ToolExecutionRecord = {
  name: 'file-write',
  args: {},
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
}
const write = { ...call, changedFiles: ['/w/a.ts'] }
const file = { path: '/w/a.ts', name: 'a.ts', type: 'ts', changeType: 'added' as const }
const steps = (...plan: [string, PlanStep['status']][]) =>
  plan.map(([description, status]) => ({ description, status }))
const said = (content: string) => [{ role: 'assistant' as const, content }]
const text = (state: Partial<AgentState>, files = [file]) =>
  buildFinalResultText({ ...emptyState(), messages: said('做好了。'), ...state }, files)

it('a plain answer stays as it is', async () => {
  expect(await text({ messages: said('【思考过程】嗯【/思考过程】【回答】42【/回答】') }, [])).toBe('42')
})

it('finished work is summed up after the words of the model', async () => {
  const install = { ...call, name: 'shell-exec', args: { command: 'npm install' } }
  const plan = steps(['写', 'done'], ['装', 'done'])
  mkdirSync(join(folder, '.git'))
  const state = { toolExecutions: [write, write, install], plan, workspacePath: folder }
  expect(await text(state)).toBe(`做好了。

好啦，这次任务我完成了 2 件事：
1. 创建/写入 /w/a.ts
2. 执行命令: npm install

一共产出了 1 个文件：
- 📄 /w/a.ts

计划里的 2 步都搞定啦 ✅

💡 后续建议：
1. 提交代码并推送（git commit / git push）
2. 运行 npm audit 检查依赖安全漏洞`)
})

it.each<[string, Partial<AgentState>, string]>([
  ['the error of a check', { verificationReport: 'error TS2304: x' }, '真实失败原因）：\nerror TS2304: x'],
  ['that nothing was done', { consecutiveEvalNo: 4 }, '没有成功落地任何写/执行操作'],
  ['that only a trial is missing', { consecutiveEvalNo: 4, toolExecutions: [write] }, '非代码缺陷'],
  ['what was done all the same', { toolExecutions: [write] }, '1 次成功工具执行、已落盘 1 个文件（a.ts）'],
])('unfinished work names %s', async (_case, state, reason) => {
  const told = await text({ plan: steps(['写', 'done'], ['测', 'failed']), ...state })
  expect(told).toContain('做好了。\n\n⚠️ 任务未完全完成：共 2 项已完成 1 项，剩余 1 项未完成。')
  expect(told).toContain('· 测（已失败）')
  expect(told).toContain(reason)
})

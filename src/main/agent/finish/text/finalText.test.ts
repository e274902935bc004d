import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { TurnEnding } from '../../../../shared/agent/ending'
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
const text = (state: Partial<AgentState>, files = [file], ending: TurnEnding = { kind: 'done' }) =>
  buildFinalResultText({ ...emptyState(), messages: said('做好了。'), ...state }, files, ending)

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

it('unfinished work names each reason, and quotes the check that fails', async () => {
  const reasons = ['readme.md 没有改成', '构建没有通过：TS2304']
  const gateResults = { build: { ok: false, detail: 'a.ts(1): error TS2304: x', calls: 2 } }
  const told = await text({ gateResults }, [file], { kind: 'unfinished', reasons })
  expect(told).toBe(`做好了。

⚠️ 任务未完成：${'  '}
· readme.md 没有改成${'  '}
· 构建没有通过：TS2304

\`\`\`
a.ts(1): error TS2304: x
\`\`\``)
})

it('what the user has to give is told once', async () => {
  const waiting = (need: string) => text({ messages: said('端口用哪个？') }, [], { kind: 'waiting', need })
  expect(await waiting('端口用哪个？')).toBe('端口用哪个？')
  expect(await waiting('请给出端口')).toBe('端口用哪个？\n\n请给出端口')
})

import { expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { type BaseTool, NO_EFFECTS } from '../../tools/registry/BaseTool'
import { memoryService } from '../memory/MemoryService'
import { emptyRequest } from '../task/AcceptedRequest'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { contextOf, noTools, scriptedProvider } from '../testAgent'
import { nodeReflect } from './nodeReflect'

const call: ToolExecutionRecord = {
  name: 'shell-exec',
  args: { command: 'npm test' },
  result: '',
  success: true,
  duration: 100,
  timestamp: 0,
}
const failed = { ...call, success: false, result: '{"stdout": "", "stderr": "boom", "cwd": "/w"}' }

const toolNamed = (name: string) =>
  ({ effects: () => ({ ...NO_EFFECTS, canWriteAnything: name === 'shell-exec' }) }) as unknown as BaseTool

async function reflect(state: Partial<AgentState>, answer: string | Error = '[]') {
  const llmProvider = scriptedProvider(answer)
  const { context, lines } = contextOf({ llmProvider, toolRegistry: { ...noTools, getTool: toolNamed } })
  const update = await nodeReflect({ ...emptyState(), ...state }, context)
  return { update, lines, asked: llmProvider.asked }
}

it.each<[string, ToolExecutionRecord[]]>([
  ['smooth', [call, call, call]],
  ['test-driven', [failed, { ...call, name: 'file-write', args: {}, changedFiles: ['/w/a.js'] }, call]],
  ['task with only a failed read', [{ ...failed, name: 'file-read', args: { path: 'a.js' } }]],
])('a %s task causes no request and no lessons', async (_kind, toolExecutions) => {
  const { update, lines, asked } = await reflect({ toolExecutions })
  expect(asked).toEqual([])
  expect(lines).toEqual([])
  expect(update).toEqual({})
})

it('stores the lessons that the model returns after a failure', async () => {
  const thought = (category: string, summary: string) => ({ category, summary, detail: '先看日志' })
  const thoughts = [
    thought('best-practice', '构建前先安装依赖'),
    thought('error-pattern', '端口被占用时先看是谁'),
    thought('nonsense', '不算'),
    thought('best-practice', '第四条'),
  ]
  const state = {
    goal: '修好构建',
    request: { ...emptyRequest, userId: 'alice' },
    toolExecutions: [failed],
    gateResults: { build: { ok: false, detail: '类型错误' }, test: { ok: true, detail: '' } },
  }
  const { update, lines, asked } = await reflect(state, `\`\`\`json\n${JSON.stringify(thoughts)}\n\`\`\``)
  expect(JSON.stringify(asked)).toContain('❌失败')
  expect(update.tokenUsage).toMatchObject({ total: 15 })
  expect(lines.slice(1)).toEqual([
    '  - [best-practice] 构建前先安装依赖',
    '  - [error-pattern] 端口被占用时先看是谁',
  ])
  expect(await memoryService.buildMemoryContext({ userId: 'bob' })).toBe('')
  expect(await memoryService.buildMemoryContext({ userId: 'alice' })).toContain(
    '构建前先安装依赖：「先看日志」',
  )
})

it('stores no lessons if the request fails', async () => {
  const { update, lines } = await reflect({ toolExecutions: [failed] }, new Error('503'))
  expect(update).toEqual({})
  expect(lines).toEqual([])
})

it('reports the final status of each step', async () => {
  const plan: AgentState['plan'] = [
    { description: '写页面', status: 'done', verification: '能打开' },
    { description: '部署', status: 'failed', reason: '没有权限' },
    { description: '通知', status: 'pending' },
  ]
  expect((await reflect({ plan })).lines).toEqual([
    '📋 步骤完成度复盘：',
    '步骤完成情况:',
    '  ✅ 步骤 1: 写页面（验收：能打开）',
    '  ❌ 步骤 2: 部署\n     原因: 没有权限',
    '  ⏳ 步骤 3: 通知',
    '⚠️ 未完成 2 个步骤，可继续追问 AI 补做。',
  ])
})

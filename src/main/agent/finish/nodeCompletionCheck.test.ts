import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import type { PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { nodeCompletionCheck } from './nodeCompletionCheck'

const folder = mkdtempSync(join(tmpdir(), 'completion-'))
afterAll(() => rmSync(folder, { recursive: true }))

const call: ToolExecutionRecord = {
  name: 'file-write',
  args: {},
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
  changedFiles: ['/w/a.ts'],
}
const look: ToolExecutionRecord = { ...call, name: 'file-read', changedFiles: undefined, isLook: true }
const refused: ToolExecutionRecord = { ...call, success: false, changedFiles: undefined, isDeclined: true }
const build = { ...call, name: 'shell-exec', args: { command: 'npm run build' }, changedFiles: undefined }
const plan = (...statuses: PlanStep['status'][]) =>
  statuses.map((status, at) => ({ description: `第 ${at + 1} 步`, status }))
const task = { goal: '写一个页面', category: 'tool-task', toolExecutions: [call] }
const judge = (state: Partial<AgentState>) =>
  nodeCompletionCheck({ ...emptyState(), ...task, ...state }, contextOf().context)

it.each<[string, Partial<AgentState>, string]>([
  ['all steps are done', { plan: plan('done', 'done') }, 'completed'],
  ['there is no plan', {}, 'completed'],
  ['a step failed', { plan: plan('done', 'failed') }, 'failed'],
  ['the loop stalled, whatever the plan says', { plan: plan('done'), stalled: true }, 'failed'],
  ['steps are open', { plan: plan('done', 'pending') }, 'executing'],
  ['steps stay open', { plan: plan('done', 'pending'), executeRetryCount: 2 }, 'failed'],
  [
    'steps stay open, but files were written and the build passed',
    { plan: plan('pending'), executeRetryCount: 2, toolExecutions: [call, build] },
    'completed',
  ],
  [
    'nothing was done, though the model calls it done',
    { toolExecutions: [], completedByLLM: true },
    'executing',
  ],
  ['nothing is ever done', { toolExecutions: [], executeRetryCount: 2 }, 'failed'],
  ['nothing is done though the model was told to', { toolExecutions: [], executeRetryCount: 1 }, 'failed'],
  ['it only looked', { toolExecutions: [look], completedByLLM: true }, 'executing'],
  [
    'it looked and stands by it that nothing has to be done',
    { toolExecutions: [look], completedByLLM: true, executeRetryCount: 1 },
    'completed',
  ],
  ['the user has refused all that was to be done', { toolExecutions: [look, refused] }, 'failed'],
  [
    'the user has refused what an answer did not need',
    { toolExecutions: [look, refused], category: 'qa' },
    'completed',
  ],
  ['the user has refused a part', { toolExecutions: [call, refused] }, 'completed'],
  ['the goal only asks', { toolExecutions: [], goal: '这个项目是做什么的？' }, 'completed'],
  [
    'the build fails, whatever the model says',
    { completedByLLM: true, gateResults: { build: { ok: false, detail: 'TS2304' } } },
    'executing',
  ],
  [
    'the build still fails',
    { plan: plan('done'), executeRetryCount: 2, gateResults: { build: { ok: false, detail: '' } } },
    'failed',
  ],
])('when %s', async (_case, state, status) => {
  const update = await judge(state)
  expect(update.status).toBe(status)
  if (status === 'executing') expect(update).toMatchObject({ executeRetryCount: 1, completedByLLM: false })
})

it('names the open steps with what they are measured by', async () => {
  const open: PlanStep = { description: '加样式', status: 'pending', verification: '页面有颜色' }
  const { messages } = await judge({ plan: [...plan('done'), open] })
  expect(messages?.[0]?.content).toContain('还有 1 个步骤未完成：\n  2. 加样式（验收：页面有颜色）')
})

it('has scratch files cleared away, unless the model has closed its work well', async () => {
  const before = Date.now() - 1000
  for (const name of ['_out.txt', '_a_very_long_name.txt', 'notes.txt'])
    writeFileSync(join(folder, name), '1')
  const state = { workspacePath: folder, taskStartedAt: before }
  const update = await judge(state)
  expect(update.messages?.[0]?.content).toContain('临时文件：_out.txt。')
  expect(update.plan?.at(-1)).toMatchObject({ status: 'pending' })
  expect(await judge({ ...state, completedByLLM: true })).toEqual({ status: 'completed' })
  expect(await judge({ ...state, taskStartedAt: Date.now() + 60_000 })).toEqual({ status: 'completed' })
})

import { expect, it } from 'vitest'
import type { GateResult, ToolExecutionRecord } from '../../../shared/agent/work'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { nodeCompletionCheck } from './nodeCompletionCheck'

const call = (name: string): ToolExecutionRecord => ({
  name,
  args: {},
  result: '',
  success: true,
  duration: 1,
  timestamp: 1,
})
const [write, complete, incomplete] = [call('file-write'), call('task_complete'), call('task_incomplete')]
const failing: Partial<AgentState> = {
  verificationReport: 'TS2304: x',
  toolExecutions: [write, complete],
}
const toldBefore = { ...failing, executeRetryCount: 1 }

it('asks for a repair only if a failure is new', async () => {
  const orders = async (test: GateResult) => {
    const state = { ...emptyState(), ...failing, gateResults: { deps: { ok: true, detail: '' }, test } }
    return (await nodeCompletionCheck(state, contextOf().context)).messages?.[0]?.content
  }
  expect(await orders({ ok: false, detail: 'x' })).toContain('请修好')
  expect(await orders({ ok: false, detail: 'x', isMinor: true, isOld: true })).not.toContain('请修好')
})

it.each<[string, Partial<AgentState>, boolean]>([
  ['no check fails', { toolExecutions: [write, complete] }, false],
  ['a check fails', failing, true],
  ['a check still fails after a repair', toldBefore, true],
  ['the model closes the task again without a repair', { ...toldBefore, isReportKnown: true }, false],
  ['a check fails after the last allowed repair', { ...failing, executeRetryCount: 2 }, false],
  ['the model has given up', { ...failing, toolExecutions: [write, incomplete] }, false],
  ['a limit has ended the work', { ...failing, stop: '已达到 5 轮的上限' }, false],
])('sends the task back when %s: %s', async (_case, state, mustRepair) => {
  const update = await nodeCompletionCheck({ ...emptyState(), ...state }, contextOf().context)
  expect(update.mustRepair).toBe(mustRepair)
  if (mustRepair) expect(update.messages?.[0]?.content).toContain('TS2304: x')
})

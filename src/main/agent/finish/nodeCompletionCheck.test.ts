/*
 * Runs the node that decides, once the model has closed its task, whether failed checks go back to
 * it. Each case spreads a partial state over an empty one and reads the update the node returns:
 * mustRepair, the message for the model and, in a plan, the fields set by the user's answer. The
 * fixtures build on each other, from a first failure to one that was reported before and then to
 * one with its retries used up.
 */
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
/**
 * One report has gone out already, so from here on isReportKnown decides whether the failure
 * counts as news.
 */
const toldBefore = { ...failing, executeRetryCount: 1 }

// The report goes back to the model in both cases, but a minor failure that is old must not come
// with an order to repair it.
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

/**
 * Two retries reach the limit. Without requirements the node then gives up silently; with one, as
 * added below, it asks the user.
 */
const planned = { ...toldBefore, executeRetryCount: 2, gateResults: { test: { ok: false, detail: '✖ sum' } } }

it.each<[string, string, Partial<AgentState>]>([
  ['retry', '🔄 重试 → 让 AI 再修一次', { mustRepair: true }],
  ['skip the check', '⏭️ 跳过 → 不再修，其余的工作都算数', { mustRepair: false, isFailureAccepted: true }],
  ['give a hint', '先装依赖', { mustRepair: true, humanInterventionGuidance: '先装依赖' }],
])('lets the user of a plan %s when the model repairs in vain', async (_what, answer, expected) => {
  const { context } = contextOf()
  const questions: string[] = []
  context.stream.onEvent(({ type, data }) => {
    if (type !== 'user_prompt') return
    questions.push(data.question)
    // The timer lets the code that raised the question finish before the answer arrives.
    setTimeout(() => context.decisionMgr.answer(answer))
  })
  const requirements = [{ title: '说明', status: 'done' }] as AgentState['requirements']
  const update = await nodeCompletionCheck({ ...emptyState(), ...planned, requirements }, context)
  // The question is derived from the gate's detail, whereas the message to the model carries the
  // verification report.
  expect(questions).toEqual(['测试没有通过：sum'])
  expect(update).toMatchObject(expected)
  expect(update.requirements).toBeUndefined()
  if (update.mustRepair) expect(update.messages?.[0]?.content).toContain('TS2304: x')
})

import { expect, test } from 'vitest'
import type { Requirement } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { type AgentState, emptyState, mergeState } from '../task/state/AgentState'
import { contextOf, scriptedProvider } from '../testAgent'
import { nodeExecute } from './nodeExecute'

const requirement = (title: string, more: Partial<Requirement> = {}): Requirement => ({
  title,
  description: `${title}说明`,
  priority: 'high',
  dependencies: [],
  status: 'pending',
  ...more,
})

/** A goal that only asks is done with one answer. */
function start(requirements: Requirement[], changed: Partial<AgentState> = {}) {
  const llmProvider = scriptedProvider()
  const { context, lines } = contextOf({ llmProvider })
  const messages: LLMMessage[] = [{ role: 'system', content: '规则' }]
  const state = { ...emptyState(), goal: '这两件事怎么样？', messages, requirements, ...changed }
  return { state, context, lines, asked: llmProvider.asked as LLMMessage[][] }
}

test('a requirement begins with its steps and with what the user has said, which is said once', async () => {
  const steps = [{ action: '看首页', verification: '有标题' }, { action: '看页脚' }]
  const { state, context, lines, asked } = start([requirement('页面', { steps }), requirement('接口')], {
    humanInterventionAction: 'guide',
    humanInterventionGuidance: '只看中文',
  })
  const first = await nodeExecute(state, context)
  expect(first).toMatchObject({ requirementExecuted: true, requirementVerified: false })
  const orders = [
    '【当前需求 1/2】页面\n页面说明\n1. 看首页（验收：有标题）\n2. 看页脚\n只做这一个需求，其余的会依次进行。',
    '【用户指引】只看中文',
  ]
  expect(first.messages?.map(({ content }) => content)).toEqual([...orders, 'fine'])
  const next = { ...mergeState(state, first), currentRequirementIndex: 1 }
  await nodeExecute(next, context)
  expect(lines.filter((line) => line.includes('已采纳你的指引'))).toHaveLength(1)
  // What a service has read of the first request it need not read again.
  expect(asked[1]?.slice(0, asked[0]?.length)).toEqual(asked[0])
})

test.each([
  ['done', { requirementExecuted: true, requirementVerified: false }, 1],
  ['failed', { requirementExecuted: true, requirementVerified: true, currentRequirementIndex: 2 }, 0],
] as const)('what needs a requirement that is %s', async (status, expected, requests) => {
  const requirements = [requirement('页面', { status }), requirement('接口', { dependencies: [0] })]
  const { state, context, asked } = start(requirements, { currentRequirementIndex: 1 })
  expect(await nodeExecute(state, context)).toMatchObject(expected)
  expect(asked).toHaveLength(requests)
})

test('the next run takes up the steps that are open, and none is left where all are done', async () => {
  const step = (status: 'done' | 'pending') => ({ description: '一步', status })
  const { state, context, asked } = start([], { plan: [step('done'), step('pending'), step('done')] })
  expect(await nodeExecute(state, context)).toMatchObject({ currentStepIndex: 3, status: 'completed' })
  expect(asked).toHaveLength(1)
  expect(await nodeExecute({ ...state, currentStepIndex: 3 }, context)).toEqual({
    isComplete: true,
    currentStepIndex: 3,
  })
})

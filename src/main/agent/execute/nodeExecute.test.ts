/*
 * Tests how nodeExecute works through a plan, one requirement per call, with scripted models in
 * place of a real one. The start helper builds a state and a context, and records the requests and
 * the emitted lines. Since a call returns only what changed, tests that go on for a second
 * requirement merge the first update into the state before calling again.
 */
import { expect, test } from 'vitest'
import type { Requirement } from '../../../shared/agent/work'
import type { LLMMessage, LLMProvider } from '../../models/request/types'
import { type AgentState, emptyState, mergeState } from '../task/state/AgentState'
import { contextOf, scriptedProvider } from '../testAgent'
import { nodeExecute } from './nodeExecute'

/**
 * Builds a pending requirement without dependencies; a test passes only the fields it is about.
 */
const requirement = (title: string, more: Partial<Requirement> = {}): Requirement => ({
  title,
  description: `${title}说明`,
  priority: 'high',
  dependencies: [],
  status: 'pending',
  ...more,
})

/** `mayOnlyAnswer` avoids the extra request that asks how the turn ends. */
function start(requirements: Requirement[], changed: Partial<AgentState> = {}) {
  const llmProvider = scriptedProvider()
  const { context, lines } = contextOf({ llmProvider })
  // The conversation starts with just the rules, so the messages a call returns are the ones it
  // added.
  const messages: LLMMessage[] = [{ role: 'system', content: '规则' }]
  const state = {
    ...emptyState(),
    goal: '这两件事怎么样？',
    messages,
    requirements,
    mayOnlyAnswer: true,
    ...changed,
  }
  return { state, context, lines, asked: llmProvider.asked as LLMMessage[][] }
}

test('the prompt contains the steps of the requirement and, once, the user’s guidance', async () => {
  // One step has a verification and one has none, which covers both forms of a step line in the
  // prompt.
  const steps = [{ action: '看首页', verification: '有标题' }, { action: '看页脚' }]
  const { state, context, lines, asked } = start([requirement('页面', { steps }), requirement('接口')], {
    humanInterventionAction: 'guide',
    humanInterventionGuidance: '只看中文',
  })
  const first = await nodeExecute(state, context)
  expect(first).toMatchObject({ requirements: [{ status: 'done' }, {}], currentRequirementIndex: 1 })
  const orders = [
    '【当前需求 1/2】页面\n页面说明\n1. 看首页（验收：有标题）\n2. 看页脚\n只做这一个需求，其余的会依次进行。',
    '【用户指引】只看中文',
  ]
  // The guidance follows the requirement's prompt as a message of its own, and the model's answer
  // comes last.
  expect(first.messages?.map(({ content }) => content)).toEqual([...orders, 'fine'])
  await nodeExecute(mergeState(state, first), context)
  // The context is shared by both calls, so this counts the notices of both: the second
  // requirement must not announce the guidance again.
  expect(lines.filter((line) => line.includes('已采纳你的指引'))).toHaveLength(1)
  // The second request begins with the first one, so that the service can use its cache.
  expect(asked[1]?.slice(0, asked[0]?.length)).toEqual(asked[0])
})

// The last column is the number of requests. With a failed dependency the requirement is given up
// without asking the model at all.
test.each([
  ['done', 'done', 1],
  ['failed', 'failed', 0],
] as const)('a requirement that depends on one with status %s', async (status, expected, requests) => {
  // The second requirement depends on index 0, and the current index of 1 makes it the next one.
  const requirements = [requirement('页面', { status }), requirement('接口', { dependencies: [0] })]
  const { state, context, asked } = start(requirements, { currentRequirementIndex: 1 })
  const { requirements: after = [] } = await nodeExecute(state, context)
  expect(after[1]?.status).toBe(expected)
  expect(asked).toHaveLength(requests)
})

/** Returns a model that closes each requirement with the next of the given calls. */
function closing(...calls: [name: string, args: object][]) {
  const chat: LLMProvider['chat'] = async () => {
    // Each request takes one call off the list. Once the list is empty, the model closes with
    // task_complete.
    const [name, args] = calls.shift() ?? ['task_complete', {}]
    const call = { name, arguments: JSON.stringify(args) }
    return {
      content: '说明',
      toolCalls: [{ id: `${calls.length}`, type: 'function', function: call }],
      modelName: 'test',
      finishReason: 'stop',
    }
  }
  return { ...scriptedProvider(), chat }
}

test('an unfinished requirement is skipped, with its reason and its question to the user', async () => {
  // The first call gives an open task with its cause, the second a question. They cover both
  // sources of a reason.
  const llmProvider = closing(
    ['task_incomplete', { tasks: [{ task: '接口', why: '没有网络' }] }],
    ['task_incomplete', { need: '密码是什么？' }],
  )
  const { state } = start([requirement('接口'), requirement('登录'), requirement('页面')])
  const { context } = contextOf({ llmProvider })
  const first = mergeState(state, await nodeExecute(state, context))
  const second = mergeState(first, await nodeExecute(first, context))
  // Two skipped requirements move the index from 0 to 2, and the third is still untouched.
  expect(second.currentRequirementIndex).toBe(2)
  expect(second.requirements).toMatchObject([
    { status: 'failed', reason: '接口：没有网络' },
    { status: 'failed', reason: '密码是什么？', need: '密码是什么？' },
    { status: 'pending' },
  ])
})

test('a reply that doesn’t answer the question leaves the plan waiting', async () => {
  const need = '密码是什么？'
  // The requirement carries the question from an earlier turn, and isReply marks the new message
  // as the response to it.
  const { state } = start([requirement('登录', { need }), requirement('页面')], { isReply: true })
  const { context } = contextOf({ llmProvider: closing(['no_action_needed', {}]) })
  const { requirements } = mergeState(state, await nodeExecute(state, context))
  // The question must survive with the status still pending, so that a later reply can answer it.
  expect(requirements).toMatchObject([{ status: 'pending', need }, { status: 'pending' }])
})

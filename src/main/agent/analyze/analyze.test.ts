/*
 * Checks the way from a model's answer to requirements and a plan, first through the parsing
 * functions alone and then through the whole analysis node. The node tests use a provider that
 * replays scripted answers and records the messages it was sent. Those records show what the model
 * got to see, while the returned update shows what the agent keeps.
 */
import { expect, test } from 'vitest'
import { AI_DECIDES } from '../../../shared/agent/decisionAnswer'
import type { LLMMessage } from '../../models/request/types'
import { contextOf, scriptedProvider } from '../testAgent'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { buildPlanFromRequirements } from './buildPlanFromRequirements'
import { nodeAnalyze } from './nodeAnalyze'
import { readAnalysis } from './readAnalysis'

const read = (...requirements: unknown[]) =>
  readAnalysis(JSON.stringify({ understanding: '要个网站', requirements }), '做网站')

// A blank action yields no step, so the first requirement has no `steps` at all. A plain string is
// read as a description, and its title comes from its position.
test('missing and invalid fields get default values', () => {
  expect(read({ priority: 'urgent', steps: [{ action: ' ' }] }, '加上登录')).toEqual({
    understanding: '要个网站',
    requirements: [
      {
        title: '需求 1',
        description: '需求 1',
        priority: 'medium',
        dependencies: [],
        status: 'pending',
      },
      expect.objectContaining({ title: '需求 2', description: '加上登录' }),
    ],
  })
})

// The tested requirement sits at index 1, between an earlier and a later one, so only index 0 is
// valid. '首页', '0' and 0 all lead to that index and merge into one. The empty string and null must
// not go through `Number`, which would turn them into 0.
test.each([
  [[0], [0]],
  [['首页', '0', 0], [0]],
  [['登录', 1, 2, 7, -1, 0.5, '', null], []],
  ['首页', []],
])('dependencies %j are the earlier requirements %j', (dependencies, expected) => {
  const { requirements } = read({ title: '首页' }, { title: '登录', dependencies }, { title: '支付' })
  expect(requirements[1]?.dependencies).toEqual(expected)
})

test.each([
  ['a fence', '好的：\n```json\n{"requirements": [{"title": "首页"}]}\n```', '首页'],
  ['nothing readable', '我先看看项目。', '整体需求'],
  ['an empty list', '{"requirements": []}', '整体需求'],
])('reads an answer with %s', (_name, answer, title) => {
  expect(readAnalysis(answer, '做网站').requirements).toMatchObject([{ title }])
})

test('the plan has one step for each step of a requirement, or one for a requirement without steps', () => {
  const steps = [{ step: '建目录', verification: '目录存在' }, '写页面']
  const { requirements } = read({ title: '首页', steps }, { title: '登录', description: '能登录' })
  expect(buildPlanFromRequirements(requirements)).toEqual([
    { description: '[medium] 首页 · 建目录', status: 'pending', verification: '目录存在' },
    { description: '[medium] 首页 · 写页面', status: 'pending' },
    { description: '[medium] 登录：能登录', status: 'pending' },
  ])
})

/**
 * `update` is a promise, so await it before looking at `asked`.
 */
function analyze(changed: Partial<AgentState>, ...answers: (string | Error)[]) {
  const llmProvider = scriptedProvider(...answers)
  const { context } = contextOf({ llmProvider })
  const update = nodeAnalyze({ ...emptyState(), goal: '做一个网站', ...changed }, context)
  return { update, asked: llmProvider.asked as LLMMessage[][] }
}

// The plan isn't approved yet, but no user is simulated: a single unchanged step is accepted
// without a question.
test('a goal without requirements becomes a single requirement', async () => {
  const { update, asked } = analyze(
    { planApproved: false },
    '{"understanding": "想知道怎么运行", "requirements": []}',
  )
  expect(await update).toMatchObject({ requirements: [{ title: '整体需求' }], plan: [{ status: 'pending' }] })
  expect(asked).toHaveLength(1)
})

test('the request contains the earlier conversation, and a failed request leaves a single requirement', async () => {
  const messages: LLMMessage[] = [
    { role: 'system', content: '规则' },
    { role: 'user', content: '要蓝色\n\n资料', said: '要蓝色' },
    { role: 'tool', tool_call_id: '1', content: '结果' },
    { role: 'user', content: '做一个网站\n\n资料', said: '做一个网站\n\n=== logo.txt ===' },
  ]
  // Of the history, only the two `said` texts reach the request. The second starts with the goal,
  // which is removed there, leaving '=== logo.txt ==='.
  const { update, asked } = analyze({ messages }, new Error('offline'))
  expect(await update).toMatchObject({ requirements: [{ title: '整体需求', description: '做一个网站' }] })
  expect(asked[0]?.[1]?.content).toContain('用户需求：做一个网站\n\n要蓝色\n\n=== logo.txt ===')
})

test('each remark about the plan continues the conversation with the model, and is kept for the agent', async () => {
  const plan = JSON.stringify({
    requirements: ['浅色', '深色', '图标'].map((title) => ({ title, steps: ['做'] })),
  })
  const llmProvider = scriptedProvider(
    plan,
    '{"plan": [1, 3]}',
    '深色以后再加也不难。',
    '{"plan": [1], "begin": true}',
  )
  const { context, lines } = contextOf({ llmProvider })
  const answers = ['深色先不做', '以后再加难吗？', '图标也不用，开始吧']
  // The timer lets the code that emitted the prompt carry on before the answer arrives.
  context.stream.onEvent(({ type }) => {
    if (type === 'user_prompt') setTimeout(() => context.decisionMgr.answer(answers.shift() ?? AI_DECIDES))
  })
  const update = await nodeAnalyze({ ...emptyState(), goal: '换主题色', planApproved: false }, context)
  const asked = llmProvider.asked as LLMMessage[][]
  // Each remark adds two messages: the model's previous reply and the user's words. Numbers in a
  // reply refer to the current plan, so [1, 3] leaves 浅色 and 图标, and the later [1] leaves 浅色.
  expect(asked.map((messages) => messages.length)).toEqual([2, 4, 6, 8])
  expect(asked[3]?.slice(0, 6)).toEqual(asked[2])
  expect(lines).toContain('深色以后再加也不难。') // a reply that isn't JSON is an answer
  expect(update).toMatchObject({
    requirements: [{ title: '浅色' }],
    messages: [{ role: 'user', said: '深色先不做\n以后再加难吗？\n图标也不用，开始吧' }],
  })
})

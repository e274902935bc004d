/*
 * Checks how a plan changes between the first question to the user and their agreement. A
 * simulated user answers each prompt from a list, and the real `readPlanReply` interprets scripted
 * model replies, so the tests cover the approval loop and the reading of replies together. The
 * cases fall into two groups: structured selections, which are applied directly, and free text,
 * which goes through the model.
 */
import { expect, test } from 'vitest'
import { AI_DECIDES, encodeRequirements, OTHER_REQUIREMENTS } from '../../../shared/agent/decisionAnswer'
import type { DecisionPrompt } from '../../../shared/agent/events'
import type { Requirement } from '../../../shared/agent/work'
import { contextOf } from '../testAgent'
import { approvePlan } from './approvePlan'
import { readPlanReply } from './readPlanReply'

const requirement = (title: string, dependencies: number[] = []): Requirement => ({
  title,
  description: `${title}页`,
  priority: 'high',
  dependencies,
  status: 'pending',
  steps: [{ action: `写${title}`, verification: '能打开' }],
})
/**
 * Dependencies are zero-based indexes, whereas the user sees R1 to R3 and the model uses numbers
 * from 1.
 */
const shop = [requirement('首页'), requirement('登录', [0]), requirement('支付', [0, 1])]

/** Asks for approval of a plan. The simulated user gives the `answers` one after another, the model its `replies`. */
async function approve(requirements: Requirement[], answers: string[], replies: object[] = []) {
  const { context, lines } = contextOf()
  const { stream, decisionMgr } = context
  const asked: DecisionPrompt[] = []
  stream.onEvent(({ type, data }) => {
    if (type !== 'user_prompt') return
    asked.push(data)
    // Once the list is used up, the user leaves the choice to the agent, which accepts the plan
    // shown and ends the loop.
    setTimeout(() => decisionMgr.answer(answers.shift() ?? AI_DECIDES))
  })
  const planner = {
    replace: async () => ({ understanding: '', requirements: [requirement('博客')] }),
    discuss: async (plan: Requirement[]) => readPlanReply(JSON.stringify(replies.shift()), plan),
  }
  const approved = await approvePlan({ understanding: '', requirements }, planner, context, () => {})
  const { requirements: agreed, remarks } = approved
  return { asked, agreed, lines, remarks }
}

// The result follows the plan's order, not the order of `select`, and 'new-1' matches no
// requirement. Without 首页, 登录 moves from index 1 to 0, so the dependencies [0, 1] of 支付 become
// [0].
test('dependencies on deselected requirements are dropped, and the texts of the user replace requirements', async () => {
  const choice = { select: ['R3', 'R2', 'new-1'], replace: { R2: '微信登录\n扫码' }, add: ['深色模式'] }
  const { asked, agreed, remarks } = await approve(shop, [encodeRequirements({ ...choice, isAuto: false })])
  expect(asked[0]?.items?.[2]).toEqual({
    ...{ id: 'R3', label: '支付', desc: '支付页', sub: '在 R1、R2 之后', acc: '能打开', tags: ['重要'] },
  })
  expect(agreed).toMatchObject([
    { title: '微信登录', description: '微信登录\n扫码', dependencies: [] },
    { title: '支付', dependencies: [0], steps: [{ action: '写支付' }] },
    { title: '深色模式', status: 'pending' },
  ])
  // The old steps belonged to the replaced text, so they must not survive it.
  expect(agreed[0]?.steps).toBeUndefined()
  expect(remarks.map(({ said }) => said)).toEqual(['不做「首页」', '「登录」改为「微信登录\n扫码」'])
})

test.each([
  [
    'all',
    encodeRequirements({ select: 'all', add: [], replace: {}, isAuto: true }),
    ['首页', '登录', '支付'],
  ],
  ['some', encodeRequirements({ select: ['R2'], add: [], replace: {}, isAuto: false }), ['登录']],
  ['to leave the choice to the agent', AI_DECIDES, ['首页', '登录', '支付']],
  ['other requirements', OTHER_REQUIREMENTS, ['博客']],
])('the user wants %s', async (_, answer, titles) => {
  // Asking for other requirements leads to a second question, because a replaced plan needs
  // approval even with a single step. The fallback answer accepts it.
  const { agreed } = await approve(shop, [answer])
  expect(agreed.map(({ title }) => title)).toEqual(titles)
})

const titles = (plan: Requirement[]) => plan.map(({ title }) => title)

// The number is how often the user is asked: once if the reply lets work begin or empties the
// plan, otherwise again with the result. In a reply, a number keeps a requirement, an object with
// `number` changes it, and an object without one adds a new one. A missing `plan` leaves
// everything as it was.
test.each<[string, object, number, string[]]>([
  ['没问题，开始吧', { plan: [1, 2, 3], begin: true }, 1, ['首页', '登录', '支付']],
  ['第二条不要', { plan: [1, 3], begin: false }, 2, ['首页', '支付']],
  ['登录不用了，其余的开始做', { plan: [1, '3'], begin: true }, 1, ['首页', '支付']],
  ['先做最后一条', { plan: [3, 1, 2], begin: false }, 2, ['支付', '首页', '登录']],
  ['再加一个博客', { plan: [1, 2, 3, { title: '博客' }], begin: false }, 2, ['首页', '登录', '支付', '博客']],
  ['2和3换一下', { plan: [1, 3, 2] }, 2, ['首页', '支付', '登录']],
  [
    '行，登录用微信就好',
    { plan: [1, { number: 2, title: '微信登录' }, 3], begin: true },
    1,
    ['首页', '微信登录', '支付'],
  ],
  ['太复杂了，先弄个最简单的', { plan: [{ title: '单页' }] }, 2, ['单页']],
  ['ok', { begin: true }, 1, ['首页', '登录', '支付']],
  ['算了，不做了', { plan: [], begin: false }, 1, []],
])('“%s” is understood with the plan', async (said, reply, questions, expected) => {
  const { asked, agreed, remarks } = await approve(shop, [said], [reply])
  expect(asked).toHaveLength(questions)
  expect(titles(agreed)).toEqual(expected)
  // The context holds the plan as it was before the reply, so it is the same in each case.
  expect(remarks).toEqual([{ said, context: '当时的计划：\n1. 首页\n2. 登录\n3. 支付' }])
  for (const { title, steps } of agreed) {
    const before = shop.find((each) => each.title === title)
    if (before) expect(steps).toEqual(before.steps)
  }
})

// 支付 depended on 首页 and 登录, but 登录 now comes after it, so only index 0 remains.
test('a requirement only depends on those that come before it in the changed plan', async () => {
  const plan = [1, { number: 3, title: '微信支付' }, 2]
  const { agreed } = await approve(shop, ['先做支付，只要微信，再做登录'], [{ plan, begin: true }])
  expect(agreed.map(({ dependencies }) => dependencies)).toEqual([[], [0], [0]])
})

test('a question is answered, and the same plan keeps waiting with what the user has selected', async () => {
  const reply = { answer: '因为要能付款。', plan: [1, 2, 3], begin: false }
  const { asked, agreed, lines, remarks } = await approve(shop, ['为什么要第三条？'], [reply])
  expect(lines).toContain('因为要能付款。')
  // The prompt id changes only with the plan. Keeping [1, 2, 3] must therefore count as no change.
  expect(asked.map(({ promptId }) => promptId)).toEqual([asked[0]?.promptId, asked[0]?.promptId])
  expect(agreed).toEqual(shop)
  expect(remarks[0]?.context).toContain('你的回答：因为要能付款。')
})

// With one requirement, the numbers in a reply stand for its steps, so 1 and 2 keep the old steps
// behind the new one.
test('a single requirement of several steps is shown as a plan, in which the user can change a step', async () => {
  const steps = [{ action: '建目录' }, { action: '写页面' }]
  const reply = { plan: [{ action: '写测试' }, 1, 2], begin: false }
  const { asked, agreed } = await approve([{ ...requirement('首页'), steps }], ['修改: 先写测试'], [reply])
  expect(asked.map(({ question }) => question)).toEqual([
    expect.stringContaining('1. 首页 · 建目录'),
    expect.stringContaining('1. 首页 · 写测试\n2. 首页 · 建目录'),
  ])
  expect(agreed).toEqual([{ ...requirement('首页'), steps: [{ action: '写测试' }, ...steps] }])
})

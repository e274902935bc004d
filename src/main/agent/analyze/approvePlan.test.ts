import { expect, test, vi } from 'vitest'
import { AI_DECIDES, encodeRequirements, OTHER_REQUIREMENTS } from '../../../shared/agent/decisionAnswer'
import type { DecisionPrompt } from '../../../shared/agent/events'
import type { Requirement } from '../../../shared/agent/work'
import { HumanDecisionManager } from '../task/questions/HumanDecisionManager'
import { StreamingManager } from '../task/stream/StreamingManager'
import { approvePlan } from './approvePlan'

const requirement = (title: string, dependencies: number[] = []): Requirement => ({
  title,
  description: `${title}页`,
  priority: 'high',
  dependencies,
  status: 'pending',
  steps: [{ action: `写${title}`, verification: '能打开' }],
})
const shop = [requirement('首页'), requirement('登录', [0]), requirement('支付', [0, 1])]

/** Asks for approval of a plan. The simulated user gives the `answers` one after another. */
async function approve(requirements: Requirement[], ...answers: string[]) {
  const stream = new StreamingManager('t')
  const decisions = new HumanDecisionManager(stream, new AbortController().signal)
  const asked: DecisionPrompt[] = []
  stream.onEvent(({ type, data }) => {
    if (type !== 'user_prompt') return
    asked.push(data)
    setTimeout(() => decisions.answer(answers.shift() ?? AI_DECIDES))
  })
  const analyzeAgain = vi.fn(async (_wish: string) => ({
    understanding: '',
    requirements: [requirement('博客')],
  }))
  const { requirements: agreed, changes } = await approvePlan(
    { understanding: '', requirements },
    decisions,
    analyzeAgain,
  )
  return { asked, agreed, changes, wishes: analyzeAgain.mock.calls.flat() }
}

test('dependencies on deselected requirements are dropped, and the texts of the user replace requirements', async () => {
  const choice = { select: ['R3', 'R2', 'new-1'], replace: { R2: '微信登录\n扫码' }, add: ['深色模式'] }
  const { asked, agreed, changes } = await approve(shop, encodeRequirements({ ...choice, isAuto: false }))
  expect(asked[0]?.items?.[2]).toEqual({
    ...{ id: 'R3', label: '支付', desc: '支付页', sub: '在 R1、R2 之后', acc: '能打开', tags: ['重要'] },
  })
  expect(agreed).toMatchObject([
    { title: '微信登录', description: '微信登录\n扫码', dependencies: [] },
    { title: '支付', dependencies: [0], steps: [{ action: '写支付' }] },
    { title: '深色模式', status: 'pending' },
  ])
  expect(agreed[0]?.steps).toBeUndefined()
  expect(changes).toEqual(['不做「首页」', '「登录」改为「微信登录\n扫码」'])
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
  ['something described in free text', '只做博客', ['博客']],
])('the user wants %s', async (_, answer, titles) => {
  const { agreed } = await approve(shop, answer)
  expect(agreed.map(({ title }) => title)).toEqual(titles)
})

test('a single requirement of several steps is shown as a plan, which the user can change', async () => {
  const steps = [{ action: '建目录' }, { action: '写页面' }]
  const { asked, agreed, wishes } = await approve([{ ...requirement('首页'), steps }], '修改: 先写测试')
  expect(asked[0]?.question).toContain('写页面')
  expect(wishes).toEqual(['【用户修改要求】修改: 先写测试'])
  expect(agreed).toMatchObject([{ title: '博客' }])
  // The changed plan needs approval again, although it has only one step.
  expect(asked).toHaveLength(2)
})

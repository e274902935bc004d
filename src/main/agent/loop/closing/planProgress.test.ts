import { expect, it } from 'vitest'
import type { PlanStep, WorkStatus } from '../../../../shared/agent/work'
import { parseEvalSignal } from '../../answers/evalSignal'
import { followPlan } from './planProgress'

const planOf = (...statuses: WorkStatus[]): PlanStep[] =>
  statuses.map((status, at) => ({ description: `第${at + 1}件`, status }))

it.each<[string, WorkStatus[], string, WorkStatus[], string?]>([
  ['a mark', ['running', 'running'], '【步骤完成】1', ['done', 'running'], '下一步（步骤 2）：第2件'],
  ['the last mark', ['done', 'running'], '【步骤完成】 2', ['done', 'done'], '最终确认'],
  [
    'a mark for what is done',
    ['running', 'done', 'running'],
    '【步骤完成】2',
    ['running', 'done', 'running'],
  ],
  ['a mark for no step', ['running'], '【步骤完成】5', ['running']],
  [
    'a list of what is left',
    ['running', 'done', 'pending', 'running'],
    '还差：\n[{"step": 2, "task": "b"}, {"step": 3, "task": "c"}]',
    ['done', 'pending', 'pending', 'done'],
  ],
  ['a list without steps', ['running', 'done'], '[{"task": "样式"}]', ['running', 'done']],
])('%s moves the plan', (_case, before, text, after, order) => {
  const plan = planOf(...before)
  const progress = followPlan(plan, text, parseEvalSignal(text), '')
  expect(plan.map(({ status }) => status)).toEqual(after)
  if (order) expect(progress.order).toContain(order)
  else expect(progress.order).toBeUndefined()
})

it('what is left is told when it has changed', () => {
  const plan = planOf('running', 'pending')
  const first = followPlan(plan, '继续', parseEvalSignal('继续'), '')
  expect(first.notices).toEqual(['📋 剩余任务：步骤 1：第1件；步骤 2：第2件'])
  expect(followPlan(plan, '继续', parseEvalSignal('继续'), first.remaining ?? '').notices).toEqual([])
})

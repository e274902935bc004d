import { expect, test } from 'vitest'
import type { PlanStep } from '../../../shared/agent/work'
import { buildToolDecisionGuide } from './toolDecisionGuide'

const steps = (count: number, status: PlanStep['status'] = 'pending') =>
  Array.from({ length: count }, (): PlanStep => ({ status, description: '写接口' }))

test('a long run is told its goal letter for letter, and what is open', () => {
  const plan = [...steps(2, 'done'), ...steps(12)]
  const lines = buildToolDecisionGuide({ goal: '修复 `ADMIN_CODE`\n的读取', plan }).split('\n')
  expect(lines.slice(0, 3)).toEqual([
    '任务目标：「修复 `ADMIN_CODE` 的读取」',
    '【执行计划·剩余 12 步（共 14 步）】',
    '3. ⬜ 写接口',
  ])
  expect(lines).toHaveLength(12)
})

import { expect, test } from 'vitest'
import type { PlanStep } from '../../../shared/agent/work'
import { buildToolDecisionGuide } from './toolDecisionGuide'

const usual = { goal: '改标题', onlyAsks: false, recentToolCalls: [], readFiles: 0, plan: [], isLong: false }
const calls = (name: string, count: number) => Array.from({ length: count }, () => ({ name }))
const steps = (count: number, status: PlanStep['status'] = 'pending') =>
  Array.from({ length: count }, (): PlanStep => ({ status, description: '写接口' }))

test('a short run that goes well is told nothing', () => {
  expect(buildToolDecisionGuide({ ...usual, plan: steps(3) })).toBe('')
})

test('a long run is told its goal in short, and what is open', () => {
  const plan = [...steps(2, 'done'), ...steps(12)]
  const goal = '# 修复 `登录`\n```\nlong log\n```'
  const lines = buildToolDecisionGuide({ ...usual, goal, plan, isLong: true }).split('\n')
  expect(lines.slice(0, 3)).toEqual([
    '任务目标：「修复 登录」',
    '【执行计划·剩余 12 步（共 14 步）】',
    '3. ⬜ 写接口',
  ])
  expect(lines).toHaveLength(13)
})

test.each([
  ['looking without end', calls('file-read', 8), false, true],
  ['looking at a project', calls('file-read', 7), false, false],
  ['a look at what was written', [...calls('file-write', 1), ...calls('file-read', 8)], false, false],
  ['a question that takes much reading', calls('file-read', 8), true, false],
])('%s', (_case, recentToolCalls, onlyAsks, isWarned) => {
  const guide = buildToolDecisionGuide({ ...usual, recentToolCalls, onlyAsks, readFiles: 5 })
  expect(guide.includes('【读够了就写】你已读取 5 个文件')).toBe(isWarned)
})

import { expect, test } from 'vitest'
import type { PlanStep } from '../../../shared/agent/work'
import { buildToolDecisionGuide, type RecentToolCall } from './toolDecisionGuide'

const call = (name: string, args: Record<string, unknown> = { path: 'a' }, success = true) => ({
  name,
  args,
  success,
})
const read = call('file-read')
const steps = (count: number, status: PlanStep['status'] = 'pending', description = '写接口') =>
  Array.from({ length: count }, (): PlanStep => ({ status, description }))

test('the first round tells where it stands, and no more', () => {
  const guide = buildToolDecisionGuide({ workspacePath: '/w', goal: '# 修复 `登录`\n```\nlong log\n```' })
  const lines = guide.split('\n')
  expect(lines).toHaveLength(5)
  expect(lines[0]).toContain('当前工作区路径：/w。')
  expect(lines.slice(1, 3)).toEqual(['任务目标：「修复 登录」', '当前执行轮次：第 1 轮。'])
  expect(lines[3]).toContain('尚未调用工具')
  expect(lines[4]).toContain('收尾纪律')
})

test.each<[string, RecentToolCall[], string | undefined]>([
  ['a file written whole three times', Array(3).fill(call('file-write')), '次成功写入同一文件「a」'],
  ['twice', Array(2).fill(call('file-write')), undefined],
  [
    'by different tools',
    ['file-write', 'replace-in-file', 'file-write'].map((name) => call(name)),
    undefined,
  ],
  ['a long file written piece by piece', Array(3).fill(call('file-append')), undefined],
  ['a file read three times', Array(3).fill(read), '次读取同一文件「a」'],
  ['the last time in vain', [read, read, call('file-read', { path: 'a' }, false)], undefined],
  ['its pages', [1, 150, 300].map((offset) => call('file-read', { path: 'a', offset })), undefined],
  ['looking without end', ['a', 'b', 'c', 'd'].map((path) => call('file-read', { path })), '【读够了就写】'],
  ['a look at what is there', ['a', 'b', 'c'].map((path) => call('file-read', { path })), undefined],
  [
    'a look at what was written',
    [call('file-write'), ...['a', 'b', 'c', 'd'].map((path) => call('file-read', { path }))],
    undefined,
  ],
])('%s', (_case, recentToolCalls, warning) => {
  const guide = buildToolDecisionGuide({ recentToolCalls, readFiles: ['a'] })
  const first = guide.split('\n')[0]
  if (warning) expect(first).toContain(warning)
  else expect(first).toBe('当前执行轮次：第 1 轮。')
})

test('a question needs no writing', () => {
  const recentToolCalls = ['a', 'b', 'c', 'd'].map((path) => call('file-read', { path }))
  expect(buildToolDecisionGuide({ recentToolCalls, readFiles: ['a'], onlyAsks: true })).not.toContain(
    '立即动手写',
  )
})

test('the guide lists what is open and keeps to its length', () => {
  const plan = [...steps(2, 'done'), ...steps(12)]
  expect(buildToolDecisionGuide({ plan })).toContain('剩余 10 步（共 14 步）】\n3. ⬜ 写接口')
  const readFiles = Array.from({ length: 20 }, (_, at) => `/${'folder/'.repeat(12)}${at}.ts`)
  const guide = buildToolDecisionGuide({ readFiles, plan: steps(10, 'failed', '长'.repeat(80)) })
  expect(guide).toContain('…（本段过长已截断）')
  expect(guide).toContain('收尾纪律')
  expect(guide).toMatch(/（本轮引导因篇幅省略 1 条一般性提醒；.*）$/)
  expect(guide.length).toBeLessThan(1900)
})

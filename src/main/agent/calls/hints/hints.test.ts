import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { isSameState, mayChangeDependencies, snapshotDependencyState } from './dependencyState'
import { generateErrorDebugGuide } from './generateErrorDebugGuide'
import { hintsAfterBatch } from './hintsAfterBatch'

it.each([
  ['[1:shell-exec] exitCode=127 | stderr: sh: 1: vite: not found', '命令未找到'],
  ['[1:shell-exec] exitCode=1 | stderr: connect ECONNREFUSED 127.0.0.1:80', '工具执行出错'],
  ['工具 "file-edit" 不存在', '不存在的工具「file-edit」'],
  ['工具 "shell-exec" 不可用', '未提供 shell'],
  ["Error: Cannot find module 'x'\nEADDRINUSE", '模块未找到'],
  ['Error: listen EADDRINUSE: address already in use :::3000', '端口被占用'],
  ['src/a.ts(1,1): error TS2304: x', '构建/编译失败'],
  ['npm install: request timed out', '超时或网络'],
])('after %j it says: %s', (error, guide) => {
  expect(generateErrorDebugGuide([error], 1)).toContain(guide)
})

it('speaks of what went wrong just now before what went wrong earlier', () => {
  const earlier = 'Error: Cannot find module x'
  const now = 'listen EADDRINUSE'
  expect(generateErrorDebugGuide([earlier, now], 2, [now])).toContain('端口')
  expect(generateErrorDebugGuide([earlier, 'odd'], 2, ['odd'])).toContain('模块未找到')
})

it('orders a diagnosis after the third failure in a row', () => {
  const batch = { errorHistory: ['odd'], latestErrors: ['odd'], pollutingCalls: 0, lastTool: 'shell-exec' }
  expect(hintsAfterBatch({ ...batch, consecutiveErrors: 2 }).messages).toHaveLength(1)
  const { messages } = hintsAfterBatch({ ...batch, consecutiveErrors: 3 })
  expect(messages[1]).toContain('最近出错的工具: shell-exec')
  const polluted = { ...batch, latestErrors: [], consecutiveErrors: 1, pollutingCalls: 1 }
  expect(hintsAfterBatch(polluted).messages[0]).toContain('状态污染')
})

it('sees when the packages of a project have changed, caches aside', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'dependencies-'))
  mkdirSync(join(folder, 'node_modules/a'), { recursive: true })
  const before = await snapshotDependencyState(folder)
  mkdirSync(join(folder, 'node_modules/.vite'))
  expect(isSameState(before, await snapshotDependencyState(folder))).toBe(true)
  writeFileSync(join(folder, 'package-lock.json'), '{}')
  expect(isSameState(before, await snapshotDependencyState(folder))).toBe(false)
  rmSync(folder, { recursive: true })
})

it.each([
  ['npm install', true],
  ['npm uninstall x', true],
  ['python3 -m pip install x', true],
  ['cd app && git checkout main', true],
  ['cargo add serde', true],
  ['npm run build', false],
  ['cargo test', false],
  ['git status', false],
  ['node scripts/make.js', false],
])('%s may change the packages: %s', (command, expected) => {
  expect(mayChangeDependencies(command, '/w')).toBe(expected)
})

import { expect, it } from 'vitest'
import { emptyState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { startCallMemory } from '../calls/CallMemory'
import type { LoopRun } from './LoopRun'
import { type LoopState, newLoopState } from './LoopState'
import { stopAfterRound } from './stopRules'

const used = (total: number, cacheRead = 0) => ({ prompt: total, completion: 0, total, cacheRead })

it.each<[string, Partial<LoopState>, string | undefined, string?]>([
  ['work that goes on', { idleRounds: 5, tokenUsage: used(900) }, undefined],
  ['work that is closed', { idleRounds: 9, end: 'completed' }, 'completed'],
  ['rounds without a deed', { idleRounds: 6 }, 'stalled', '连续 6 轮'],
  ['too many tokens', { tokenUsage: used(1500) }, 'budget', '累计消耗 1,500 tokens（上限 1,000）'],
  ['tokens that the service had kept', { tokenUsage: used(1500, 800) }, undefined],
  ['too much money', { costUsd: 0.6, tokenUsage: used(1500) }, 'budget', '已花费约 $0.6000（预算 $0.5）'],
])('%s', async (_case, change, end, notice) => {
  const { context, lines } = contextOf()
  const task = emptyState()
  task.config = { ...task.config, maxTotalTokens: 1000, maxBudgetUsd: 0.5 }
  const state = { ...newLoopState([], await startCallMemory('')), ...change }
  const after = stopAfterRound(state, { ...context, task } as LoopRun)
  expect(after.end).toBe(end)
  expect(lines.join('')).toContain(notice ?? '')
  // Whoever goes on after a budget reads that it was used up.
  expect(after.messages).toHaveLength(end === 'budget' ? 1 : 0)
})

import { expect, it } from 'vitest'
import { startCallMemory } from '../calls/CallMemory'
import { emptyState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { countUsage } from './countUsage'
import type { LoopRun } from './LoopRun'
import { type LoopState, newLoopState } from './LoopState'
import { stopAfterRound } from './stopRules'

const task = emptyState()
task.config = { ...task.config, maxTotalTokens: 1000, maxBudgetUsd: 0.5 }
const run = () => ({ ...contextOf().context, task }) as LoopRun
const start = async () => newLoopState([], await startCallMemory(''))

it.each<[string, Partial<LoopState>, string?]>([
  ['work in progress', { idleRounds: 5, newTokens: 900 }],
  ['closed work', { idleRounds: 9, isClosed: true }],
  ['rounds without progress', { idleRounds: 6 }, '连续 6 轮'],
  ['too many tokens', { newTokens: 1500 }, '已使用 1,500 tokens，超过了 1,000 的上限'],
  ['too much money', { costUsd: 0.6, newTokens: 1500 }, '已花费约 $0.6000'],
])('%s', async (_case, change, stop) => {
  const after = stopAfterRound({ ...(await start()), ...change }, run())
  expect(after.stop).toEqual(stop && expect.stringContaining(stop))
  expect(after.messages).toEqual([])
})

it('counts only the new tokens of each request', async () => {
  const answer = { text: '', calls: [], modelName: '', isCutOff: false, hasBrokenCall: false }
  let state = await start()
  for (const prompt of [500, 520, 560, 200]) {
    const usage = { prompt, completion: 10, total: prompt + 10 }
    state = countUsage(state, { ...answer, usage }, run())
  }
  expect(state.newTokens).toBe(500 + 10 + 30 + 4 * 10)
})

import { expect, it } from 'vitest'
import { startCallMemory } from '../calls/CallMemory'
import { emptyState } from '../task/state/AgentState'
import { contextOf } from '../testAgent'
import { countUsage } from './countUsage'
import type { LoopRun } from './LoopRun'
import { type LoopState, newLoopState } from './LoopState'
import { stopAfterRound } from './stopRules'

const run = () => ({ ...contextOf().context, task: emptyState() }) as LoopRun
const start = async () => newLoopState([], await startCallMemory(''))

it.each<[string, Partial<LoopState>, string?]>([
  ['work in progress', { idleRounds: 5, newTokens: 1_900_000 }],
  ['closed work', { idleRounds: 9, isClosed: true }],
  ['rounds without progress', { idleRounds: 6 }, '连续 6 轮'],
  ['too many tokens', { newTokens: 2_100_000 }, '已使用 2,100,000 tokens，超过了 2,000,000 的上限'],
])('%s', async (_case, change, stop) => {
  const after = stopAfterRound({ ...(await start()), ...change })
  expect(after.stop).toEqual(stop && expect.stringContaining(stop))
  expect(after.messages).toEqual([])
})

it('counts only the new tokens of each request', async () => {
  const answer = { text: '', calls: [], modelName: '', hasBrokenCall: false }
  let state = await start()
  for (const prompt of [500, 520, 560, 200]) {
    const usage = { prompt, completion: 10, total: prompt + 10 }
    state = countUsage(state, { ...answer, usage }, run())
  }
  expect(state.newTokens).toBe(500 + 10 + 30 + 4 * 10)
})

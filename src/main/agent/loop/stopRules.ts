import type { AgentConfig } from '../task/state/AgentState'
import type { LoopState } from './LoopState'
import type { LoopRun } from './LoopRun'

const maxIdleRounds = 6
const maxNewTokens = 2_000_000

/**
 * Stops a run that has exceeded its budget or makes no progress. The model isn't told, because the turn may continue
 * later.
 */
export function stopAfterRound(state: LoopState, { task }: LoopRun): LoopState {
  if (state.isClosed || state.stop) return state
  const stop = overBudget(state, task.config) ?? withoutProgress(state)
  return stop ? { ...state, stop } : state
}

function overBudget({ costUsd, newTokens }: LoopState, config: AgentConfig): string | undefined {
  const { maxBudgetUsd: budget, maxTotalTokens: limit = maxNewTokens } = config
  if (budget !== undefined && costUsd > budget)
    return `已花费约 $${costUsd.toFixed(4)}，超过了 $${budget} 的预算`
  const [used, most] = [newTokens, limit].map((tokens) => tokens.toLocaleString('en-US'))
  return newTokens > limit ? `已使用 ${used} tokens，超过了 ${most} 的上限` : undefined
}

function withoutProgress({ idleRounds, records }: LoopState): string | undefined {
  if (idleRounds < maxIdleRounds) return undefined
  return records.length > 0
    ? `连续 ${idleRounds} 轮没有新的进展，已停下来`
    : `连续 ${idleRounds} 轮没有成功的操作，已停下来`
}

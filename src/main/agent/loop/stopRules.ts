import type { LoopState } from './LoopState'

const maxIdleRounds = 6
const maxNewTokens = 2_000_000

/**
 * Stops a run that has used too many tokens or makes no progress. The model isn't told, because the turn may continue
 * later.
 */
export function stopAfterRound(state: LoopState): LoopState {
  if (state.isClosed || state.stop) return state
  const stop = overTokenLimit(state) ?? withoutProgress(state)
  return stop ? { ...state, stop } : state
}

function overTokenLimit({ newTokens }: LoopState): string | undefined {
  const [used, limit] = [newTokens, maxNewTokens].map((tokens) => tokens.toLocaleString('en-US'))
  return newTokens > maxNewTokens ? `已使用 ${used} tokens，超过了 ${limit} 的上限` : undefined
}

function withoutProgress({ idleRounds, records }: LoopState): string | undefined {
  if (idleRounds < maxIdleRounds) return undefined
  return records.length > 0
    ? `连续 ${idleRounds} 轮没有新的进展，已停下来`
    : `连续 ${idleRounds} 轮没有成功的操作，已停下来`
}

import type { AgentConfig } from '../task/state/AgentState'
import { type LoopState, withMessage } from './LoopState'
import type { LoopRun } from './LoopRun'

const maxIdleRounds = 6
const maxTotalTokens = 2_000_000

interface Stop {
  end: LoopState['end']
  notice: string
  /** What the model reads of it, should the task go on. */
  order?: string
}

/** Ends a run that has used up its budget, or that gets nowhere. */
export function stopAfterRound(state: LoopState, { task, stream }: LoopRun): LoopState {
  if (state.end) return state
  const stop = overBudget(state, task.config) ?? withoutProgress(state)
  if (!stop) return state
  stream.emitOperation(stop.notice)
  const ended = { ...state, end: stop.end }
  return stop.order ? withMessage(ended, { role: 'user', content: stop.order }) : ended
}

const wrapUp = '请立即停止执行，总结当前已完成的工作，不要再调用任何工具。'

function overBudget({ costUsd, tokenUsage }: LoopState, config: AgentConfig): Stop | undefined {
  const { maxBudgetUsd: budget, maxTotalTokens: limit = maxTotalTokens } = config
  const cost = costUsd.toFixed(4)
  if (budget !== undefined && costUsd > budget)
    return {
      end: 'budget',
      notice: `💰 成本预算超限：已花费约 $${cost}（预算 $${budget}），任务提前终止`,
      order: `⚠️ 成本预算已超限（当前约 $${cost}，预算 $${budget}）。${wrapUp}`,
    }
  // What the service had kept from the last request is sent again with each round, and costs next to nothing.
  const used = tokenUsage.total - (tokenUsage.cacheRead ?? 0)
  if (used <= limit) return undefined
  const [total, most] = [used, limit].map((tokens) => tokens.toLocaleString('en-US'))
  return {
    end: 'budget',
    notice: `🔋 Token 预算超限：累计消耗 ${total} tokens（上限 ${most}），任务提前终止`,
    order: `⚠️ Token 预算已超限（累计 ${total} tokens，上限 ${most}）。${wrapUp}`,
  }
}

function withoutProgress({ idleRounds, records }: LoopState): Stop | undefined {
  if (idleRounds < maxIdleRounds) return undefined
  const notice =
    records.length > 0
      ? `🏁 连续 ${idleRounds} 轮没有新的进展，已停下来`
      : `🏁 连续 ${idleRounds} 轮只说不做，已停下来`
  return { end: 'stalled', notice }
}

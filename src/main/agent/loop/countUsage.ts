import { addUsage } from '../../../shared/agent/usage'
import { calculateCost } from '../../cloud/usage/costCalculator'
import type { ModelAnswer } from './askModel'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

/** Adds the tokens and the cost of an answer. */
export function countUsage(
  state: LoopState,
  { usage, modelName }: Pick<ModelAnswer, 'usage' | 'modelName'>,
  { task, stream }: LoopRun,
): LoopState {
  if (!usage) return state
  stream.accumulateTokenUsage(usage)
  const { prompt, completion } = usage
  const tokenUsage = stream.getAccumulatedTokenUsage()
  stream.emit('context', { contextTokens: prompt + completion, tokenUsage })
  const { cost } = calculateCost(modelName || task.config.modelId, prompt, completion)
  return {
    ...state,
    tokenUsage: addUsage(state.tokenUsage, usage),
    costUsd: state.costUsd + cost,
    newTokens: state.newTokens + Math.max(0, prompt - state.lastTokens) + completion,
    lastTokens: prompt + completion,
  }
}

import { addUsage } from '../../../shared/agent/usage'
import { calculateCost } from '../../cloud/usage/costCalculator'
import { textOf } from '../../models/request/messageContent'
import type { ModelAnswer } from './askModel'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'

/** Counts what an answer has cost, and joins a text that was cut off with its beginning. */
export function hearAnswer(
  before: LoopState,
  answer: ModelAnswer,
  run: LoopRun,
): { state: LoopState; answer: ModelAnswer } {
  const state = countUsage(before, answer, run)
  if (state.continuations === 0) return { state, answer }
  // The order to go on has done its work.
  const [beginning] = state.messages.slice(-2)
  const text = beginning ? textOf(beginning) + answer.text : answer.text
  return { state: { ...state, messages: state.messages.slice(0, -2) }, answer: { ...answer, text } }
}

function countUsage(
  state: LoopState,
  { usage, modelName }: ModelAnswer,
  { task, stream }: LoopRun,
): LoopState {
  if (!usage) return state
  stream.accumulateTokenUsage(usage)
  const { prompt, completion } = usage
  stream.emit('context', { contextTokens: prompt + completion })
  const { cost } = calculateCost(modelName || task.config.modelId, prompt, completion)
  return {
    ...state,
    tokenUsage: addUsage(state.tokenUsage, usage),
    costUsd: state.costUsd + cost,
    newTokens: state.newTokens + Math.max(0, prompt - state.lastTokens) + completion,
    lastTokens: prompt + completion,
  }
}

import { addUsage } from '../../../shared/agent/usage'
import { calculateCost } from '../../cloud/usage/costCalculator'
import { textOf } from '../../models/request/messageContent'
import { endsInOpenTasks, type EvalSignal, parseEvalSignal } from '../answers/evalSignal'
import { humanizeEvalText } from '../answers/humanizeEvalText'
import { onlyAsks } from '../../../shared/goals/onlyAsks'
import type { ModelAnswer } from './askModel'
import { followPlan } from './closing/planProgress'
import type { LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'
import { streamGroups } from './streamGroups'

/** What the loop works with of an answer. */
export interface HeardAnswer extends ModelAnswer {
  /** What the model says of the end of its work. */
  signal: EvalSignal
  /** The model has finished a step: what it is told before the next one. */
  nextStep?: string
}

/** Takes in what an answer has cost, and what it says of the plan and of the work's end. */
export function hearAnswer(
  before: LoopState,
  answer: ModelAnswer,
  run: LoopRun,
): { state: LoopState; answer: HeardAnswer } {
  const { state, text } = withItsBeginning(countUsage(before, answer, run), answer.text)
  tellInPlainWords(text, before, run)
  const calls = answer.calls.map((call) => call.function)
  const signal = parseEvalSignal(text, calls)
  const { notices, order, remaining } = followPlan(run.plan, text, signal, state.lastRemainingTasks)
  for (const notice of notices) run.stream.emitOperation(notice)
  return {
    state: remaining === undefined ? state : { ...state, lastRemainingTasks: remaining },
    answer: { ...answer, text, signal, nextStep: order },
  }
}

/** The marks by which a model tells how far it is were of use to the loop alone. A list at the end may be what was wanted. */
function tellInPlainWords(text: string, state: LoopState, run: LoopRun): void {
  if (onlyAsks(run.task.goal) || (endsInOpenTasks(text) && !listsTasks.test(text))) return
  const plain = humanizeEvalText(text)
  if (plain !== text) run.stream.emitStreamEnd(streamGroups(state, run).answer, plain)
}

/** As models are asked to list what is left. */
const listsTasks = /"task"\s*:[^{}]*\}\s*\]\s*(?:```)?\s*$/

function countUsage(
  state: LoopState,
  { usage, modelName }: ModelAnswer,
  { task, stream }: LoopRun,
): LoopState {
  if (!usage) return state
  stream.accumulateTokenUsage(usage)
  const { cost } = calculateCost(modelName || task.config.modelId, usage.prompt, usage.completion)
  return { ...state, tokenUsage: addUsage(state.tokenUsage, usage), costUsd: state.costUsd + cost }
}

/** A text that was cut off is one with what follows it; the order to go on has done its work. */
function withItsBeginning(state: LoopState, text: string): { state: LoopState; text: string } {
  if (state.continuations === 0) return { state, text }
  const [beginning] = state.messages.slice(-2)
  const whole = beginning ? textOf(beginning) + text : text
  return { state: { ...state, messages: state.messages.slice(0, -2) }, text: whole }
}

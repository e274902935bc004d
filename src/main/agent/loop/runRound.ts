import { addUsage } from '../../../shared/agent/usage'
import { textOf } from '../../models/request/messageContent'
import type { LLMMessage } from '../../models/request/types'
import { askModel } from './askModel'
import { closeByAnswer } from './closing/closeByAnswer'
import { type LoopRun } from './LoopRun'
import type { LoopState } from './LoopState'
import { runCalls } from './runCalls'
import { workBrief } from './workBrief'

/** One request to the model, and what follows from its answer. */
export async function runRound(before: LoopState, run: LoopRun): Promise<LoopState> {
  const answer = await askModel({
    ...run,
    state: run.task,
    conversation: requestOf(before, run),
    tools: run.toolRegistry.getToolDefinitions(),
    round: groupOf(before),
  })
  const { usage } = answer
  if (usage) run.stream.accumulateTokenUsage(usage)
  const counted = usage ? { ...before, tokenUsage: addUsage(before.tokenUsage, usage) } : before
  const { state, text } = withItsBeginning(counted, answer.text)
  return answer.calls.length > 0
    ? runCalls(state, { ...answer, text }, run)
    : closeByAnswer(state, { ...answer, text }, run)
}

/** The brief stands behind the standing rules, and is made anew for every run. */
function requestOf({ earlier, messages }: LoopState, { task }: LoopRun): LLMMessage[] {
  const [rules, ...talk] = earlier
  const brief: LLMMessage = { role: 'system', content: workBrief(task) }
  return rules ? [rules, brief, ...talk, ...messages] : [brief, ...messages]
}

/** Names the round's text on the page, over all runs of a task: one that was cut off goes on in its own. */
function groupOf({ earlier, round, continuations }: LoopState): number {
  return earlier.filter(({ role }) => role === 'assistant').length + round - continuations
}

/** A text that was cut off is one with what follows it; the order to go on has done its work. */
function withItsBeginning(state: LoopState, text: string): { state: LoopState; text: string } {
  if (state.continuations === 0) return { state, text }
  const [beginning] = state.messages.slice(-2)
  const whole = beginning ? textOf(beginning) + text : text
  return { state: { ...state, messages: state.messages.slice(0, -2) }, text: whole }
}

import type { TokenUsage } from '../../../shared/agent/usage'
import type { PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { startToolLoopState } from '../calls/ToolLoopState'
import type { NodeContext } from '../pipeline/nodes'
import type { AgentState } from '../task/state/AgentState'
import type { LoopRun } from './LoopRun'
import { type LoopEnd, type LoopState, newLoopState } from './LoopState'
import { makeRoom } from './model/makeRoom'
import { runRound } from './runRound'

export interface ReactLoopInput extends NodeContext {
  state: AgentState
  /** The steps to carry out, of the whole task or of one requirement; the loop changes their status in place. */
  plan: PlanStep[]
}

export interface ReactLoopResult {
  /** A shorter form of the conversation before, when the run had to make one. */
  compacted?: LLMMessage[]
  /** What the run has added to the conversation. */
  addedMessages: LLMMessage[]
  toolRecords: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  end: LoopEnd
  /** The run has come to its end by itself: closed, or stalled. */
  isComplete: boolean
  completedByLLM: boolean
  /** What broke the run off; what it had done by then stands. */
  failure?: unknown
}

const maxRounds = 80

/** Lets the model call tools until it closes its work. */
export async function executeReactLoop({
  state: task,
  plan,
  ...context
}: ReactLoopInput): Promise<ReactLoopResult> {
  const run: LoopRun = { ...context, task, plan, shownImages: new Set(), tellings: [] }
  const limit = task.config.maxIterations || maxRounds
  let state = newLoopState(task.messages, await startToolLoopState(task.conversationId))
  let failure: unknown
  try {
    while (!state.end && state.round < limit) {
      context.signal.throwIfAborted()
      state = await makeRoom(state, run)
      const after = await runRound(state, run)
      state = { ...after, round: state.round + 1 }
    }
  } catch (error) {
    context.signal.throwIfAborted()
    failure = error
  }
  await Promise.all(run.tellings)
  if (failure) return { ...resultOf(state), failure }
  if (!state.end) context.stream.emitOperation('🏁 已达到执行轮次上限，已停止')
  return resultOf(state)
}

function resultOf(state: LoopState): ReactLoopResult {
  const { end = 'limit' } = state
  return {
    ...(state.isCompacted && { compacted: state.earlier }),
    addedMessages: state.messages,
    toolRecords: state.records,
    tokenUsage: state.tokenUsage,
    end,
    isComplete: end === 'completed' || end === 'stalled',
    completedByLLM: end === 'completed',
  }
}

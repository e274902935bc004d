import type { TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { startCallMemory } from '../calls/CallMemory'
import type { NodeContext } from '../task/nodes'
import { type AgentState, roundsLeft } from '../task/state/AgentState'
import { keep, type LoopRun, withOpenFolders } from './LoopRun'
import { type LoopState, newLoopState } from './LoopState'
import { makeRoom, makeRoomAfter } from './model/makeRoom'
import { runRound } from './runRound'

interface ReactLoopInput extends NodeContext {
  state: AgentState
}

export interface ReactLoopResult {
  /** A shorter form of the conversation before, when the run had to make one. */
  compacted?: LLMMessage[]
  /** What the run has added to the conversation. */
  addedMessages: LLMMessage[]
  toolRecords: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  rounds: number
  /** All folders in which the task may work, when the user has opened another. */
  allowedPaths?: string[]
  /** Chosen by the user meanwhile, where the task had begun without one. */
  workspacePath: string
  told: readonly string[]
  /** Why the program has ended the run; absent when the model did. */
  stop?: string
  /** What broke the run off; what it had done by then stands. */
  failure?: unknown
}

/** Lets the model call tools until it ends its turn. */
export async function executeReactLoop({
  state: task,
  ...context
}: ReactLoopInput): Promise<ReactLoopResult> {
  const run: LoopRun = { ...context, task, tellings: [] }
  const memory = await startCallMemory(task.conversationId, task.toolExecutions)
  const { state, failure } = await runRounds(newLoopState(task.messages, memory, task.told), run)
  await Promise.all(run.tellings)
  const { allowedPaths, workspacePath } = withOpenFolders(run, state).task
  if (!failure) tellCost(state, run)
  return {
    ...(state.isCompacted && { compacted: state.earlier }),
    addedMessages: state.messages,
    toolRecords: state.records,
    tokenUsage: state.tokenUsage,
    rounds: state.round,
    ...(allowedPaths !== task.allowedPaths && { allowedPaths }),
    workspacePath,
    told: state.told,
    stop: state.stop,
    ...(failure !== undefined && { failure }),
  }
}

async function runRounds(start: LoopState, run: LoopRun): Promise<{ state: LoopState; failure?: unknown }> {
  const limit = roundsLeft(run.task)
  let state = start
  try {
    while (!state.isClosed && !state.stop) {
      run.signal.throwIfAborted()
      if (state.round >= limit) {
        state = { ...state, stop: `已达到 ${run.task.config.maxIterations} 轮的上限` }
        break
      }
      state = await makeRoom(state, run)
      try {
        const after = await runRound(state, run)
        state = keep({ ...after, round: state.round + 1 }, run)
      } catch (refusal) {
        state = await makeRoomAfter(refusal, state, run)
      }
    }
    return { state }
  } catch (failure) {
    run.signal.throwIfAborted()
    return { state, failure }
  } finally {
    state.memory.projectChecks.stop()
  }
}

function tellCost({ costUsd }: LoopState, { task, stream }: LoopRun): void {
  if (costUsd === 0) return
  const { maxBudgetUsd: budget } = task.config
  const limit = budget === undefined ? '' : `，预算上限 $${budget}`
  stream.emitOperation(`💰 本次任务 LLM 费用估算：约 $${costUsd.toFixed(4)}${limit}`)
}

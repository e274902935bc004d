import type { TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { startCallMemory } from '../calls/CallMemory'
import type { NodeContext } from '../task/nodes'
import { type AgentState, roundsLeft } from '../task/state/AgentState'
import { saveProgress, type LoopRun, withOpenFolders } from './LoopRun'
import { type LoopState, newLoopState } from './LoopState'
import { makeRoom, makeRoomAfter } from './model/makeRoom'
import { runRound } from './runRound'

interface ReactLoopInput extends NodeContext {
  state: AgentState
}

export interface ReactLoopResult {
  /** The summary that has replaced the earlier conversation, if one was necessary. */
  compacted?: LLMMessage[]
  /** The messages that the run has added. */
  addedMessages: LLMMessage[]
  toolRecords: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  rounds: number
  /** All folders in which the task may write, if the user has allowed another one. */
  allowedPaths?: string[]
  /** The folder of the task, which the user may have chosen during the run. */
  workspacePath: string
  givenHints: readonly string[]
  /** The reason why the program has ended the run; undefined if the model ended it. */
  stop?: string
  /** The error that has ended the run. The other fields contain the results until then. */
  failure?: unknown
}

/** Lets the model call tools until it ends its turn. */
export async function executeReactLoop({
  state: task,
  ...context
}: ReactLoopInput): Promise<ReactLoopResult> {
  const run: LoopRun = { ...context, task, pendingUpdates: [] }
  const memory = await startCallMemory(task.conversationId, task.toolExecutions)
  const { state, failure } = await runRounds(newLoopState(task.messages, memory, task.givenHints), run)
  await Promise.all(run.pendingUpdates)
  const { allowedPaths, workspacePath } = withOpenFolders(run, state).task
  if (!failure) showCost(state, run)
  return {
    ...(state.isCompacted && { compacted: state.earlier }),
    addedMessages: state.messages,
    toolRecords: state.records,
    tokenUsage: state.tokenUsage,
    rounds: state.round,
    ...(allowedPaths !== task.allowedPaths && { allowedPaths }),
    workspacePath,
    givenHints: state.givenHints,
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
        state = saveProgress({ ...after, round: state.round + 1 }, run)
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

function showCost({ costUsd }: LoopState, { stream }: LoopRun): void {
  if (costUsd > 0) stream.emitOperation(`💰 本次任务 LLM 费用估算：约 $${costUsd.toFixed(4)}`)
}

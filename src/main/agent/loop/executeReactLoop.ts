import type { TokenUsage } from '../../../shared/agent/usage'
import type { PlanStep, ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { CLOSING_TOOLS, NO_ACTION_NEEDED_TOOL } from '../../tools/registry/toolNames'
import { buildLoopSystemPrompt } from './buildLoopSystemPrompt'
import { startCallMemory } from '../calls/CallMemory'
import type { NodeContext } from '../task/nodes'
import { type AgentState, roundsLeft } from '../task/state/AgentState'
import { workOf } from './closing/Work'
import { keep, type LoopRun } from './LoopRun'
import { type LoopEnd, type LoopState, newLoopState } from './LoopState'
import { clearCheckpoint } from '../task/runningTasks'
import { makeRoom, makeRoomAfter } from './model/makeRoom'
import { withOpenFolders } from './orientation/orient'
import { runRound } from './runRound'

interface ReactLoopInput extends NodeContext {
  state: AgentState
  /** The steps to carry out, of the whole task or of one requirement; the loop changes their status in place. */
  plan: PlanStep[]
}

export interface ReactLoopResult {
  /** A shorter form of the conversation before, when the run had to make one. */
  compacted?: LLMMessage[]
  /** What the model was told of the task, for the next run. */
  brief: string
  /** What the run has added to the conversation. */
  addedMessages: LLMMessage[]
  toolRecords: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  rounds: number
  /** All folders in which the task may work, when the user has opened another. */
  allowedPaths?: string[]
  end: LoopEnd
  /** The run has come to its end by itself: closed, or stalled. */
  isComplete: boolean
  completedByLLM: boolean
  /** The model said that nothing had to be done. */
  verifiedDone?: true
  consecutiveEvalNo: number
  consecutiveEvalYes: number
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
  const brief = task.brief || (await buildLoopSystemPrompt(task))
  const run: LoopRun = { ...context, task, plan, brief, shownImages: new Set(), tellings: [] }
  const memory = await startCallMemory(task.conversationId, task.toolExecutions)
  const { state, failure } = await runRounds(
    newLoopState(task.messages, memory, task.consecutiveEvalYes),
    run,
  )
  await Promise.all(run.tellings)
  const { allowedPaths } = withOpenFolders(run, state).task
  const result = {
    ...resultOf(state, task),
    // A service must read a shortened conversation anew in any case: then the model may see the project as it is now.
    brief: state.isCompacted ? '' : brief,
    ...(allowedPaths !== task.allowedPaths && { allowedPaths }),
  }
  if (failure) return { ...result, failure }
  if (!state.end && state.round < roundsLeft(task))
    context.stream.emitOperation('🏁 已连续做了很多步，先核对做到了哪里')
  tellCost(state, run)
  // What the user has refused isn't offered to them again.
  if (result.isComplete || workOf(state, run).isDeclined) clearCheckpoint(task.conversationId || task.taskId)
  return result
}

async function runRounds(start: LoopState, run: LoopRun): Promise<{ state: LoopState; failure?: unknown }> {
  const limit = Math.min(maxRounds, roundsLeft(run.task))
  let state = start
  try {
    while (!state.end && state.round < limit) {
      run.signal.throwIfAborted()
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

function tellCost({ costUsd, end }: LoopState, { task, stream }: LoopRun): void {
  if (costUsd === 0) return
  const { maxBudgetUsd: budget } = task.config
  const isOver = end === 'budget' ? '（已超出预算）' : ''
  const limit = budget === undefined ? '' : `，预算上限 $${budget}`
  stream.emitOperation(`💰 本次任务 LLM 费用估算：约 $${costUsd.toFixed(4)}${isOver}${limit}`)
}

function resultOf(state: LoopState, { iterationCount }: AgentState): Omit<ReactLoopResult, 'brief'> {
  const hasDone = state.records.some(({ name, success }) => success && !CLOSING_TOOLS.has(name))
  // Sent back once more, such a model would say the same again.
  const isStuck = state.end === 'unfinished' && iterationCount > 0 && !hasDone
  const end = isStuck ? 'stalled' : (state.end ?? 'limit')
  const completedByLLM = end === 'completed'
  const isUntouched = state.records.at(-1)?.name === NO_ACTION_NEEDED_TOOL
  return {
    ...(state.isCompacted && { compacted: state.earlier }),
    addedMessages: state.messages,
    toolRecords: state.records,
    tokenUsage: state.tokenUsage,
    rounds: state.round,
    end,
    isComplete: completedByLLM || end === 'stalled',
    completedByLLM,
    ...(isUntouched && { verifiedDone: true }),
    // An accepted closing starts both counts afresh.
    consecutiveEvalNo: completedByLLM ? 0 : state.lastNoCount,
    consecutiveEvalYes: completedByLLM ? 0 : state.yesCount,
  }
}

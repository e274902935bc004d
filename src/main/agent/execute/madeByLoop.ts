import type { ReactLoopResult } from '../loop/executeReactLoop'
import type { StateUpdate } from '../task/state/AgentState'

/** What a run of the loop adds to its task's state. */
export function madeByLoop(loop: ReactLoopResult): StateUpdate {
  return {
    compacted: loop.compacted,
    messages: loop.addedMessages,
    toolExecutions: loop.toolRecords,
    tokenUsage: loop.tokenUsage,
    completedByLLM: loop.completedByLLM,
    verifiedDone: loop.verifiedDone,
    consecutiveEvalNo: loop.consecutiveEvalNo,
    consecutiveEvalYes: loop.consecutiveEvalYes,
    allowedPaths: loop.allowedPaths,
  }
}

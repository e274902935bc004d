import type { PlanStep, ToolExecutionRecord } from '../../../../shared/agent/work'
import { textOf } from '../../../models/request/messageContent'
import { CLOSING_TOOLS } from '../../../tools/registry/toolNames'
import { callTitle } from '../../calls/page/callTitle'
import type { RecentToolCall } from '../../calls/CallMemory'
import { actionsOf, wasDeclined } from '../../work/evidence'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'

/** What is known of the work when the model wants to end it. */
export interface Work {
  goal: string
  mayEndInWords: boolean
  workspacePath: string
  /** The steps of this run. */
  plan: readonly PlanStep[]
  /** All calls of the task but those that close it. */
  records: ToolExecutionRecord[]
  /** Those that succeeded and have changed, made or run something. */
  deeds: ToolExecutionRecord[]
  /** The user did not agree to what was to be done. */
  isDeclined: boolean
  /** Something of what was done last did not succeed. */
  hasFailedLast: boolean
  /** An answer that was too long for one turn is work. */
  hasWritten: boolean
  /** The model has said something in this run. */
  hasTold: boolean
  /** A call in a few words of the user. */
  titleOf(record: ToolExecutionRecord): string
}

export function workOf(state: LoopState, { task, plan, toolRegistry }: LoopRun): Work {
  const all = [...task.toolExecutions, ...state.records]
  const records = all.filter(({ name }) => !CLOSING_TOOLS.has(name))
  return {
    goal: task.goal,
    mayEndInWords: task.mayEndInWords,
    workspacePath: task.workspacePath,
    plan,
    records,
    deeds: actionsOf(records),
    isDeclined: wasDeclined({ ...task, toolExecutions: records }),
    // A search that finds nothing ends with an error code.
    hasFailedLast: lastRound(state.memory.recentToolCalls).some(({ success, isLook }) => !success && !isLook),
    hasWritten: state.hasWritten,
    hasTold: state.messages.some((message) => message.role === 'assistant' && textOf(message).trim()),
    titleOf: ({ name, args }) => callTitle(name, toolRegistry.getTool(name), args, task),
  }
}

function lastRound(calls: readonly RecentToolCall[]): RecentToolCall[] {
  const round = calls.at(-1)?.iteration
  return calls.filter(({ iteration }) => iteration === round)
}

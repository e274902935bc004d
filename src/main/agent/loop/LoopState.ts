import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import type { ToolLoopState } from '../calls/ToolLoopState'

/** How a run of the loop has ended. */
export type LoopEnd =
  /** The model has closed its work, and nothing speaks against it. */
  | 'completed'
  /** The model says that work is left, or has given up. */
  | 'unfinished'
  /** Nothing has come of the last rounds. */
  | 'stalled'
  /** The rounds that it may take are over. */
  | 'limit'

/** All that one run of the loop knows. Guards read it, each round returns it changed, the checkpoint stores it. */
export interface LoopState {
  /** From 0. */
  round: number
  /** The conversation before this run, or the shorter form that compaction gave it. */
  earlier: LLMMessage[]
  isCompacted: boolean
  /** What the run has added to the conversation since. */
  messages: LLMMessage[]
  /** The calls of this run. */
  records: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  /** What the calls leave for those after them. */
  tools: ToolLoopState
  /** Rounds since the last call that brought something new. */
  idleRounds: number
  /** How often the model was told that its work can't be closed yet. */
  reminders: number
  /** How often in a row the last text was cut off. */
  continuations: number
  /** An answer that was too long for one turn is work. */
  hasWritten: boolean
  end?: LoopEnd
}

export function newLoopState(earlier: LLMMessage[], tools: ToolLoopState): LoopState {
  return {
    round: 0,
    earlier,
    isCompacted: false,
    messages: [],
    records: [],
    tokenUsage: noUsage,
    tools,
    idleRounds: 0,
    reminders: 0,
    continuations: 0,
    hasWritten: false,
  }
}

/** The state with one more message and, when it answers a call that ran, the record of that. */
export function withMessage(state: LoopState, message: LLMMessage, record?: ToolExecutionRecord): LoopState {
  const messages = [...state.messages, message]
  return record ? { ...state, messages, records: [...state.records, record] } : { ...state, messages }
}

import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { noReviews, type Reviews } from './evaluation/reviewWork'
import type { SaidOnce } from './closing/objections'
import type { CallMemory } from '../calls/CallMemory'
import type { EventHintCounters } from '../prompts/corrections/eventHints'
import type { AskedFolder } from './orientation/askForFolders'

/** How a run of the loop has ended. */
export type LoopEnd =
  /** The model has closed its work, and nothing speaks against it. */
  | 'completed'
  /** The model says that work is left, or has given up. */
  | 'unfinished'
  /** The model says that nothing has to be done, and nothing was. */
  | 'no-action'
  /** Nothing has come of the last rounds. */
  | 'stalled'
  /** It has cost what it may cost. */
  | 'budget'
  /** The model calls its work done again and again, and goes on. */
  | 'undecided'
  /** The rounds that it may take are over. */
  | 'limit'

/** All that one run of the loop knows. Guards read it, each round returns it changed, the checkpoint stores it. */
export interface LoopState {
  /** From 0. */
  round: number
  /** The conversation before this run, or the shorter form that compaction gave it. */
  earlier: LLMMessage[]
  isCompacted: boolean
  /** How many messages there were when shortening them last gained too little. */
  triedMessages: number
  /** What the run has added to the conversation since. */
  messages: LLMMessage[]
  /** The calls of this run. */
  records: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  costUsd: number
  /** What the calls leave for those after them. */
  memory: CallMemory
  /** Folders outside the workspace for which the user was asked. */
  askedFolders: readonly AskedFolder[]
  /** "<file>:<position>" of the JSON errors that were explained. */
  explainedErrors: readonly string[]
  /** Rounds since the last call that brought something new. */
  idleRounds: number
  /** How often the model was told that its work can't end yet, since it last did something. */
  reminders: number
  /** What is said once in a run, and was. */
  said: readonly SaidOnce[]
  noActionRefusals: number
  /** Answers that called the work done and went on calling tools. */
  yesCount: number
  /** Evaluations of its own that the model was sent back with, and how many there were at the last NO. */
  sendBackCount: number
  lastNoCount: number
  reviews: Reviews
  hintCounters: EventHintCounters
  /** The open steps as they were last told. */
  lastRemainingTasks: string
  /** How often in a row the last text was cut off. */
  continuations: number
  /** An answer that was too long for one turn is work. */
  hasWritten: boolean
  end?: LoopEnd
}

export function newLoopState(earlier: LLMMessage[], memory: CallMemory, yesCount = 0): LoopState {
  return {
    round: 0,
    earlier,
    isCompacted: false,
    triedMessages: 0,
    messages: [],
    records: [],
    tokenUsage: noUsage,
    costUsd: 0,
    memory,
    askedFolders: [],
    explainedErrors: [],
    idleRounds: 0,
    reminders: 0,
    said: [],
    noActionRefusals: 0,
    yesCount,
    sendBackCount: 0,
    lastNoCount: 0,
    reviews: noReviews,
    hintCounters: {},
    lastRemainingTasks: '',
    continuations: 0,
    hasWritten: false,
  }
}

/** The state with one more message and, when it answers a call that ran, the record of that. */
export function withMessage(state: LoopState, message: LLMMessage, record?: ToolExecutionRecord): LoopState {
  const messages = [...state.messages, message]
  return record ? { ...state, messages, records: [...state.records, record] } : { ...state, messages }
}

import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import type { CallMemory } from '../calls/CallMemory'
import type { AskedFolder } from './orientation/askForFolders'

/** All that one run of the loop knows. Each round returns it changed, the checkpoint stores it. */
export interface LoopState {
  /** From 0. */
  round: number
  /** The conversation before this run, or the shorter form that compaction gave it. */
  earlier: LLMMessage[]
  isCompacted: boolean
  /** How long the conversation was when shortening it last gained too little. */
  triedTokens: number
  /** What the run has added to the conversation since. */
  messages: LLMMessage[]
  /** The calls of this run. */
  records: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  costUsd: number
  /** Tokens that were new in their request: each request sends the conversation before it again. */
  newTokens: number
  /** The size of the latest request with its answer, in tokens. */
  lastTokens: number
  /** What the calls leave for those after them. */
  memory: CallMemory
  /** Folders outside the workspace for which the user was asked. */
  askedFolders: readonly AskedFolder[]
  /** The folder that the user has chosen for a task without one; empty until then. */
  workspacePath: string
  /** "<file>:<position>" of the JSON errors that were explained. */
  explainedErrors: readonly string[]
  /** Rounds since the last call that brought something new. */
  idleRounds: number
  /** How many answers in a row were empty, or ended in a call that can't be read. */
  unreadable: number
  /** What the program tells a model once a turn, and has told. */
  told: readonly string[]
  /** The latest message asks the model how its turn ends. */
  awaitsClosing: boolean
  /** How often in a row the last text was cut off. */
  continuations: number
  /** The model has ended its turn. */
  isClosed: boolean
  /** Why the program has ended the turn, in a sentence for the user. */
  stop?: string
}

export function newLoopState(
  earlier: LLMMessage[],
  memory: CallMemory,
  told: readonly string[] = [],
): LoopState {
  return {
    round: 0,
    earlier,
    isCompacted: false,
    triedTokens: 0,
    messages: [],
    records: [],
    tokenUsage: noUsage,
    costUsd: 0,
    newTokens: 0,
    lastTokens: 0,
    memory,
    askedFolders: [],
    workspacePath: '',
    explainedErrors: [],
    idleRounds: 0,
    unreadable: 0,
    told,
    awaitsClosing: false,
    continuations: 0,
    isClosed: false,
  }
}

/** The state with one more message and, when it answers a call that ran, the record of that. */
export function withMessage(state: LoopState, message: LLMMessage, record?: ToolExecutionRecord): LoopState {
  const messages = [...state.messages, message]
  return record ? { ...state, messages, records: [...state.records, record] } : { ...state, messages }
}

import { noUsage, type TokenUsage } from '../../../shared/agent/usage'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import type { CallMemory } from '../calls/CallMemory'
import type { AskedFolder } from './orientation/askForFolders'

/** The state of one run of the loop. Each round returns a changed copy. */
export interface LoopState {
  /** The current round, starting at 0. */
  round: number
  /** The conversation before this run, or the summary that has replaced it. */
  earlier: LLMMessage[]
  isCompacted: boolean
  /** The length in tokens at which compaction last saved too little. */
  triedTokens: number
  /** How many of the `records` the model can no longer see, so that it may have to repeat them. */
  forgottenCalls: number
  /** The messages added since. */
  messages: LLMMessage[]
  /** The calls of this run. */
  records: ToolExecutionRecord[]
  tokenUsage: TokenUsage
  costUsd: number
  /** The sum of new tokens in each request, without the repeated conversation. */
  newTokens: number
  /** The size of the latest request with its answer, in tokens. */
  lastTokens: number
  /** Data that tool calls share with later ones. */
  memory: CallMemory
  /** Folders outside the workspace for which the user was asked. */
  askedFolders: readonly AskedFolder[]
  /** The folder that the user has chosen for a task that started without one; empty until then. */
  workspacePath: string
  /** "<file>:<position>" of the JSON errors that were explained. */
  explainedErrors: readonly string[]
  /** The number of rounds since the last useful call. */
  idleRounds: number
  /** The number of consecutive answers that were empty, interrupted before any text, or ended in an incomplete call. */
  unreadable: number
  /** Hints that the model has already been given in this turn. Each is given only once. */
  givenHints: readonly string[]
  /** Whether the latest message asks the model how its turn ends. */
  awaitsClosing: boolean
  /** How often in a row an answer was cut off, by the length limit or the connection. */
  continuations: number
  /** Whether the model has ended its turn. */
  isClosed: boolean
  /** The reason why the program has ended the turn, as a sentence for the user. */
  stop?: string
}

export function newLoopState(
  earlier: LLMMessage[],
  memory: CallMemory,
  givenHints: readonly string[] = [],
): LoopState {
  return {
    round: 0,
    earlier,
    isCompacted: false,
    triedTokens: 0,
    forgottenCalls: 0,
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
    givenHints,
    awaitsClosing: false,
    continuations: 0,
    isClosed: false,
  }
}

/** Returns the state with an additional message and, for the result of a call, its record. */
export function withMessage(state: LoopState, message: LLMMessage, record?: ToolExecutionRecord): LoopState {
  const messages = [...state.messages, message]
  return record ? { ...state, messages, records: [...state.records, record] } : { ...state, messages }
}

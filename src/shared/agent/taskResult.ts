import type { TurnEnding } from './ending'
import type { AgentStep } from './events'
import type { TokenUsage } from './usage'

/** What a team has come to. */
export interface TeamResult {
  success: boolean
  /** The conclusions of its roles, one after another. */
  result: string
  /** False when a single agent has answered in its place. */
  isByTeam: boolean
}

/** All that a failed task's result says; what went wrong was told in the line before it. */
export const FAILED_TEXT = '请求失败，请重试'

export interface TaskResult {
  success: boolean
  /** Absent when the task broke off with an error or was stopped. */
  ending?: TurnEnding
  result: string
  /** What the model has answered, without what the result tells the user beside it. */
  answer?: string
  error?: string
  steps: AgentStep[]
  tokenUsage: TokenUsage
}

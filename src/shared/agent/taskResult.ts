import type { TurnEnding } from './ending'
import type { TokenUsage } from './usage'

/** The result of a team's task. */
export interface TeamResult {
  success: boolean
  /** The final answers of its roles, one after another. */
  result: string
  /** False when a single agent has done the task instead of the team. */
  isByTeam: boolean
}

/** The complete result text of a failed task. The step before it explains what went wrong. */
export const FAILED_TEXT = '请求失败，请重试'

export interface TaskResult {
  success: boolean
  /** Absent when the task failed with an error or was stopped. */
  ending?: TurnEnding
  result: string
  /** The model's answer alone, without the program's remarks in `result`. */
  answer?: string
  error?: string
  tokenUsage: TokenUsage
}

import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { type AgentState, hasSuccessor } from './AgentState'

type Turn = Pick<AgentState, 'isReply' | 'rolesAfter' | 'toolExecutions' | 'taskStartedAt'>

const callsSinceStart = ({ toolExecutions, taskStartedAt }: Turn) =>
  toolExecutions.filter(({ timestamp }) => timestamp >= taskStartedAt)

/**
 * Returns the calls of the current turn. If the turn continues an earlier task, the results of the earlier calls were
 * already reported.
 */
export const callsOfTurn = (turn: Turn): ToolExecutionRecord[] =>
  turn.isReply || hasSuccessor(turn) ? callsSinceStart(turn) : turn.toolExecutions

/** Returns the calls by which the work is judged. What a team role leaves open is judged with the last role. */
export const judgedCalls = (turn: Turn): ToolExecutionRecord[] =>
  hasSuccessor(turn) ? callsSinceStart(turn) : turn.toolExecutions

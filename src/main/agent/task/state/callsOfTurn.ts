import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { AgentState } from './AgentState'

type Turn = Pick<AgentState, 'isReply' | 'hasSuccessor' | 'toolExecutions' | 'taskStartedAt'>

const callsSinceStart = ({ toolExecutions, taskStartedAt }: Turn) =>
  toolExecutions.filter(({ timestamp }) => timestamp >= taskStartedAt)

/**
 * Returns the calls of the current turn. If the turn continues an earlier task, the results of the earlier calls were
 * already reported.
 */
export const callsOfTurn = (turn: Turn): ToolExecutionRecord[] =>
  turn.isReply || turn.hasSuccessor ? callsSinceStart(turn) : turn.toolExecutions

/** Returns the calls by which the work is judged. What a team role leaves open is judged with the last role. */
export const judgedCalls = (turn: Turn): ToolExecutionRecord[] =>
  turn.hasSuccessor ? callsSinceStart(turn) : turn.toolExecutions

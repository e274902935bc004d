/*
 * Runs one pass of the tool loop on a copy of the state whose messages end with the prompts, and
 * turns the loop's result into a state update. The given state isn't modified, so the prompts,
 * records and cleared guidance only take effect once the update is applied.
 */
import type { LLMMessage } from '../../models/request/types'
import { executeReactLoop, type ReactLoopResult } from '../loop/executeReactLoop'
import type { NodeContext } from '../task/nodes'
import type { AgentState, StateUpdate } from '../task/state/AgentState'

/**
 * Runs the tool loop with additional prompts and the user's guidance. Returns its result and the resulting state
 * update.
 */
export async function runLoop(
  state: AgentState,
  givenPrompts: LLMMessage[],
  context: NodeContext,
): Promise<{ loop: ReactLoopResult; update: StateUpdate }> {
  const { humanInterventionAction: action, humanInterventionGuidance: guidance } = state
  // Empty guidance counts as none: no notice and no message, though the action is still cleared
  // below.
  const isGuided = action === 'guide' && guidance !== ''
  if (isGuided) context.stream.emitOperation(`🧭 已采纳你的指引：${guidance.slice(0, 80)}`)
  const guidanceMessage = { role: 'user' as const, content: `【用户指引】${guidance}`, said: guidance }
  const prompts = isGuided ? [...givenPrompts, guidanceMessage] : givenPrompts
  const task: AgentState = { ...state, messages: [...state.messages, ...prompts] }
  const loop = await executeReactLoop({ ...context, state: task })
  // Without compaction the prompts must be stored here, because the loop got them only in its
  // copy. Rounds add up: 5 earlier and 3 now give 8.
  const update: StateUpdate = {
    compacted: loop.compacted,
    messages: loop.compacted ? loop.addedMessages : [...prompts, ...loop.addedMessages],
    toolExecutions: loop.toolRecords,
    tokenUsage: loop.tokenUsage,
    roundsTaken: state.roundsTaken + loop.rounds,
    givenHints: loop.givenHints,
    stop: loop.stop ?? '',
    allowedPaths: loop.allowedPaths,
    workspacePath: loop.workspacePath,
    humanInterventionAction: '', // the guidance was used
  }
  return { loop, update }
}

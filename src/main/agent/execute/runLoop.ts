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
  orders: LLMMessage[],
  context: NodeContext,
): Promise<{ loop: ReactLoopResult; made: StateUpdate }> {
  const { humanInterventionAction: action, humanInterventionGuidance: guidance } = state
  const isGuided = action === 'guide' && guidance !== ''
  if (isGuided) context.stream.emitOperation(`🧭 已采纳你的指引：${guidance.slice(0, 80)}`)
  const words = { role: 'user' as const, content: `【用户指引】${guidance}`, said: guidance }
  const told = isGuided ? [...orders, words] : orders
  const task: AgentState = { ...state, messages: [...state.messages, ...told] }
  const loop = await executeReactLoop({ ...context, state: task })
  const made: StateUpdate = {
    compacted: loop.compacted,
    messages: loop.compacted ? loop.addedMessages : [...told, ...loop.addedMessages],
    toolExecutions: loop.toolRecords,
    tokenUsage: loop.tokenUsage,
    roundsTaken: state.roundsTaken + loop.rounds,
    told: loop.told,
    stop: loop.stop ?? '',
    allowedPaths: loop.allowedPaths,
    workspacePath: loop.workspacePath,
    humanInterventionAction: '', // the guidance was used
  }
  return { loop, made }
}

import type { PlanStep } from '../../../shared/agent/work'
import type { LLMMessage } from '../../models/request/types'
import { executeReactLoop, type ReactLoopResult } from '../loop/executeReactLoop'
import type { NodeContext } from '../task/nodes'
import type { AgentState, StateUpdate } from '../task/state/AgentState'

interface Steps {
  /** To be done now, of the whole task or of one requirement. */
  plan: PlanStep[]
  /** What the model is told before it begins. */
  orders?: LLMMessage[]
}

/** Has the tool loop do some steps, and what the user has said on them. Answers what that adds to the task's state. */
export async function runLoop(
  state: AgentState,
  { plan, orders = [] }: Steps,
  context: NodeContext,
): Promise<{ loop: ReactLoopResult; made: StateUpdate }> {
  const { humanInterventionAction: action, humanInterventionGuidance: guidance } = state
  const isGuided = action === 'guide' && guidance !== ''
  if (isGuided) context.stream.emitOperation(`🧭 已采纳你的指引：${guidance.slice(0, 80)}`)
  const told = isGuided ? [...orders, { role: 'user' as const, content: `【用户指引】${guidance}` }] : orders
  const task: AgentState = {
    ...state,
    plan,
    messages: [...state.messages, ...told],
    // Whoever reviews the work has to know it too.
    ...(isGuided && { goal: `${state.goal}\n\n【用户指引】${guidance}`, brief: '' }),
  }
  const loop = await executeReactLoop({ ...context, state: task, plan })
  const made: StateUpdate = {
    brief: loop.brief,
    compacted: loop.compacted,
    messages: loop.compacted ? loop.addedMessages : [...told, ...loop.addedMessages],
    toolExecutions: loop.toolRecords,
    tokenUsage: loop.tokenUsage,
    roundsTaken: state.roundsTaken + loop.rounds,
    completedByLLM: loop.completedByLLM,
    verifiedDone: loop.verifiedDone,
    consecutiveEvalNo: loop.consecutiveEvalNo,
    consecutiveEvalYes: loop.consecutiveEvalYes,
    allowedPaths: loop.allowedPaths,
    humanInterventionAction: '', // it has been followed
  }
  return { loop, made }
}

import type { PlanStep } from '../../../shared/agent/work'
import type { AgentState } from '../task/state/AgentState'
import type { StreamingManager } from '../task/stream/StreamingManager'

/** The task as the tool loop gets it: with the steps that are to be done now, and with what the user has told it. */
export function forLoop(state: AgentState, plan: PlanStep[], stream: StreamingManager): AgentState {
  const { config, humanInterventionAction: action, humanInterventionGuidance: guidance } = state
  const isGuided = action === 'guide' && guidance !== ''
  if (isGuided) stream.emitOperation(`🧭 已采纳你的指引：${guidance.slice(0, 80)}`)
  return {
    ...state,
    plan,
    goal: isGuided ? `${state.goal}\n\n【用户指引】${guidance}` : state.goal,
    // Whoever chose a stricter level is asked.
    config: {
      ...config,
      autoApproveTools: config.autoApproveTools || config.autoApproveLevel === 'high',
    },
  }
}

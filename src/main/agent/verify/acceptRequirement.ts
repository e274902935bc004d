import { type AgentState, maxRequirementRetries, type StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import type { StreamingManager } from '../task/stream/StreamingManager'

type RequirementState = Pick<AgentState, 'requirements' | 'currentRequirementIndex' | 'requirementRetryCount'>

export function requirementLabel({ requirements, currentRequirementIndex: index }: RequirementState): string {
  return `需求 ${index + 1}/${requirements.length}：${requirements[index]?.title ?? ''}`
}

export function acceptRequirement(state: RequirementState, stream: StreamingManager): StateUpdate {
  const requirements = changeRequirement(state.requirements, state.currentRequirementIndex, {
    status: 'done',
  })
  stream.emitOperation(`✅ 验证器：${requirementLabel(state)} 验收通过`)
  return {
    requirements,
    requirementVerified: true,
    requirementExecuted: false,
    requirementRetryCount: 0,
    currentRequirementIndex: state.currentRequirementIndex + 1,
  }
}

/**
 * Sends the requirement back to the model. `failure` is shown to the user, unless it is empty because nothing new is
 * wrong.
 */
export function rejectRequirement(
  state: RequirementState,
  reason: string,
  stream: StreamingManager,
  failure: string,
): StateUpdate {
  const attempt = state.requirementRetryCount + 1
  if (failure)
    stream.emitOperation(
      `❌ 验证器：${requirementLabel(state)} 未通过验收（第 ${attempt}/${maxRequirementRetries} 次）：${failure.slice(0, 120)}`,
    )
  return {
    requirements: changeRequirement(state.requirements, state.currentRequirementIndex, { reason }),
    requirementVerified: false,
    requirementExecuted: false,
    requirementRetryCount: attempt,
  }
}

import { type AgentState, maxRequirementRetries, type StateUpdate } from '../task/state/AgentState'
import { changeRequirement } from '../task/state/changeRequirement'
import type { StreamingManager } from '../task/stream/StreamingManager'

type RequirementState = Pick<AgentState, 'requirements' | 'currentRequirementIndex' | 'requirementRetryCount'>

export function requirementLabel({ requirements, currentRequirementIndex: index }: RequirementState): string {
  return `需求 ${index + 1}/${requirements.length}：${requirements[index]?.title ?? ''}`
}

/** Accepts a requirement that the model has called complete. `missingFiles` are planned files that don't exist. */
export function acceptRequirement(
  state: RequirementState,
  stream: StreamingManager,
  missingFiles: string[],
): StateUpdate {
  const isWhole = missingFiles.length === 0
  const requirements = changeRequirement(state.requirements, state.currentRequirementIndex, {
    status: 'done',
    ...(!isWhole && { missingFiles }),
  })
  const verdict = isWhole ? '验收通过' : `结束了，但计划里的 ${missingFiles.join('、')} 不存在`
  stream.emitOperation(`${isWhole ? '✅' : '⚠️'} 验证器：${requirementLabel(state)} ${verdict}`)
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

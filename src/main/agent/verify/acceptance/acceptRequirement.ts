/*
 * Turns the verdict on the current requirement into a line for the user and a state update, which
 * the caller has to apply. Accepting marks the requirement as done, clears the retry count and
 * moves the index on; rejecting stores the reason, raises the count and leaves the index, so the
 * same requirement comes up again.
 */
import type { AgentState, StateUpdate } from '../../task/state/AgentState'
import { changeRequirement } from '../../task/state/changeRequirement'
import type { StreamingManager } from '../../task/stream/StreamingManager'

type Judged = Pick<
  AgentState,
  | 'requirements'
  | 'currentRequirementIndex'
  | 'requirementRetryCount'
  | 'maxRequirementRetries'
  | 'buildVerified'
>

const builtNote =
  '⚠️ 但注意：execute 阶段构建已客观通过（buildVerified=true）。请勿据此继续修改文件，更不要去改动与本次需求无关的其他文件。若你认为仍有问题，请先给出可被验证的客观证据（如具体报错、具体失败的命令输出），否则应判定为已完成并向用户汇报，而非盲目重试。'

export function requirementLabel({ requirements, currentRequirementIndex: index }: Judged): string {
  // The index starts at 0 but is shown from 1: index 0 of 3 gives "需求 1/3". Past the end the title
  // is left blank.
  return `需求 ${index + 1}/${requirements.length}：${requirements[index]?.title ?? ''}`
}

export function acceptRequirement(state: Judged, stream: StreamingManager): StateUpdate {
  const requirements = changeRequirement(state.requirements, state.currentRequirementIndex, {
    status: 'done',
  })
  // Uses the old state, whose index still points to the accepted requirement.
  stream.emitOperation(`✅ 验证器：${requirementLabel(state)} 验收通过`)
  return {
    requirements,
    requirementVerified: true,
    requirementExecuted: false,
    requirementRetryCount: 0,
    currentRequirementIndex: state.currentRequirementIndex + 1,
    requirementsDoneCount: requirements.filter(({ status }) => status === 'done').length,
  }
}

/** `brief` is for the user, where the reason is long. */
export function rejectRequirement(
  state: Judged,
  reason: string,
  stream: StreamingManager,
  brief = reason,
): StateUpdate {
  // Counts this rejection too, so the first one shows as 1. The limit is only displayed here, not
  // enforced.
  const attempt = state.requirementRetryCount + 1
  stream.emitOperation(
    `❌ 验证器：${requirementLabel(state)} 未通过验收（第 ${attempt}/${state.maxRequirementRetries} 次）：${brief.slice(0, 120)}`,
  )
  return {
    requirements: changeRequirement(state.requirements, state.currentRequirementIndex, {
      reason: state.buildVerified ? `${reason}\n${builtNote}` : reason,
    }),
    requirementVerified: false,
    requirementExecuted: false,
    requirementRetryCount: attempt,
  }
}

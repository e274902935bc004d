/*
 * Puts a failing requirement before the user and translates the answer into a state update. The
 * problem shown is the requirement's own reason, else the verification report, else a general
 * sentence. Each answer sets the retry count back to zero, so that work which goes on gets a full
 * set of attempts.
 */
import { messageOf } from '../../../shared/result'
import type { AgentNode } from '../task/nodes'
import { reportErrorToUser } from '../task/questions/questions'
import { changeRequirement } from '../task/state/changeRequirement'

/** Asks the user how to continue with a requirement that keeps failing: retry, skip, follow a hint, or stop. */
export const nodeHumanIntervention: AgentNode = async (state, { stream, decisionMgr }) => {
  const { requirements, currentRequirementIndex: index, requirementRetryCount, verificationReport } = state
  // Undefined if the index lies outside the list, for example when the goal wasn't split; the
  // label then names a step number only.
  const requirement = requirements[index]
  const label = requirement
    ? `需求 ${index + 1}/${requirements.length}：${requirement.title}`
    : `步骤 ${index + 1}`
  const problem = requirement?.reason || verificationReport || '当前需求经过多次自动重试后仍未达成验收标准'
  stream.emitStatus('intervening', `🛟 需要你帮忙决策：${label}`)
  // A requirement that needs information from the user wasn't retried.
  const isTried = requirementRetryCount > 1
  if (isTried) stream.emitOperation(`🛟 自动重试 ${requirementRetryCount} 次仍未通过，请求人工干预`)
  const tried = isTried ? ['已按验收标准自动重试多轮'] : []
  try {
    const answer = await reportErrorToUser(decisionMgr, problem, label, tried)
    const reset = { requirementRetryCount: 0 }
    switch (answer.action) {
      case 'retry':
        return { ...reset, humanInterventionAction: 'retry' }
      case 'modify':
        return { ...reset, humanInterventionAction: 'guide', humanInterventionGuidance: answer.choiceText }
      case 'skip':
        // The requirement is recorded as failed, yet requirementVerified is set and the index
        // moves on, so the next one is up.
        return {
          ...reset,
          humanInterventionAction: 'skip',
          requirements: changeRequirement(requirements, index, { status: 'failed' }),
          currentRequirementIndex: index + 1,
          requirementVerified: true,
        }
      case 'abort':
        return { ...reset, humanInterventionAction: 'abort' }
    }
  } catch (error) {
    // If the question can't be asked or answered, the task ends instead of going on without a
    // decision.
    stream.emitOperation(`⚠️ 人工干预异常，终止当前任务：${messageOf(error)}`)
    return { humanInterventionAction: 'abort' }
  }
}

import { reportErrorToUser } from '../../engine/control/questions'
import type { AgentNodes } from '../../engine/run/nodes'

/** Asks the user how to go on with a task that gets no further by itself. */
export const nodeHumanIntervention: AgentNodes['humanIntervention'] = async (state, _stream, decisionMgr) => {
  const problem = state.verificationReport || '任务反复尝试后仍未完成'
  const answer = await reportErrorToUser(decisionMgr, problem, [], 'task', {})
  return answer.action === 'modify'
    ? { humanInterventionAction: 'guide', humanInterventionGuidance: answer.choiceText }
    : { humanInterventionAction: answer.action, humanInterventionGuidance: '' }
}

import { failureReport } from '../prompts/verifyMessages'
import type { AgentNode } from '../task/nodes'
import { askAboutFailedCheck } from '../task/questions/questions'
import { lastAnswer } from '../task/state/dialog'
import { declarationOf } from '../outcome/declaration'
import { briefFailure } from '../verify/gates/gateReport'

/** How often failed checks are sent back to the model. */
const maxRetries = 2

/**
 * Sends failed checks back to the model, as long as it tries to repair them. If it closes the task again without a
 * change, its decision stands. If it keeps trying in vain, the user of a plan decides.
 */
export const nodeCompletionCheck: AgentNode = async (state, { stream, decisionMgr }) => {
  const { verificationReport, gateResults, toolExecutions, stop, requirements } = state
  const { executeRetryCount: retries, isReportKnown } = state
  const hasGivenUp = stop !== '' || declarationOf(toolExecutions)?.kind === 'incomplete'
  const isNews = retries === 0 || !isReportKnown
  if (!verificationReport || hasGivenUp || !isNews) return { mustRepair: false }
  const minor = Object.values(gateResults).find(({ ok }) => !ok)?.note
  const problem = briefFailure(gateResults) || minor || '检查没有通过，交给模型处理'
  const repair = {
    mustRepair: true,
    executeRetryCount: retries + 1,
    callsAtLastReport: toolExecutions.length,
    answerAtLastReport: lastAnswer(state.messages),
    messages: [{ role: 'user' as const, content: failureReport(state) }],
  }
  if (retries >= maxRetries) {
    if (requirements.length === 0) return { mustRepair: false }
    const answer = await askAboutFailedCheck(decisionMgr, problem)
    if (answer.action === 'skip') return { mustRepair: false, isFailureAccepted: true }
    if (answer.action !== 'modify') return repair
    return { ...repair, humanInterventionAction: 'guide', humanInterventionGuidance: answer.choiceText }
  }
  stream.emitStatus('executing', `🔄 ${problem}`)
  return repair
}

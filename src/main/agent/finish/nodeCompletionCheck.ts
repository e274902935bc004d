import { failureReport } from '../prompts/verifyMessages'
import type { AgentNode } from '../task/nodes'
import { lastAnswer } from '../task/state/dialog'
import { declarationOf } from '../outcome/declaration'
import { briefFailure } from '../verify/gates/gateReport'

/** How often failed checks are sent back to the model. */
const maxRetries = 2

/**
 * Sends failed checks back to the model, as long as it tries to repair them. If it closes the task again without a
 * change, its decision stands.
 */
export const nodeCompletionCheck: AgentNode = async (state, { stream }) => {
  const { verificationReport, gateResults, toolExecutions, stop } = state
  const { executeRetryCount: retries, isReportKnown } = state
  const hasGivenUp = stop !== '' || declarationOf(toolExecutions)?.kind === 'incomplete'
  const isNews = retries === 0 || !isReportKnown
  if (!verificationReport || hasGivenUp || !isNews || retries >= maxRetries) return { mustRepair: false }
  const minor = Object.values(gateResults).find(({ ok }) => !ok)?.note
  const problem = briefFailure(gateResults) || minor || '检查没有通过，交给模型处理'
  stream.emitStatus('executing', `🔄 ${problem}`)
  return {
    mustRepair: true,
    executeRetryCount: retries + 1,
    callsAtLastReport: toolExecutions.length,
    answerAtLastReport: lastAnswer(state.messages),
    messages: [{ role: 'user', content: failureReport(state) }],
  }
}

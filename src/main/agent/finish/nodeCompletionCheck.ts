import { failureReport } from '../prompts/verifyMessages'
import type { AgentNode } from '../task/nodes'
import { extractFinalContent } from '../task/state/dialog'
import { declarationOf } from '../work/declaration'
import { actionsOf } from '../work/evidence'

/**
 * Sends failed checks back to the model, as long as it tries to repair them. If it closes the task again without a
 * change, its decision stands.
 */
export const nodeCompletionCheck: AgentNode = async (state, { stream }) => {
  const { overallStatus, targetPriority, toolExecutions, stop } = state
  const { executeRetryCount: retries, maxExecuteRetries, callsAtLastReport } = state
  const hasGivenUp = stop !== '' || declarationOf(toolExecutions)?.kind === 'incomplete'
  const hasTried = retries === 0 || actionsOf(toolExecutions.slice(callsAtLastReport)).length > 0
  if (overallStatus !== 'blocked' || hasGivenUp || !hasTried || retries >= maxExecuteRetries)
    return { status: 'completed' }
  stream.emitStatus('executing', `🔄 ${targetPriority || '检查没有通过，交给模型处理'}`)
  return {
    status: 'executing',
    executeRetryCount: retries + 1,
    callsAtLastReport: toolExecutions.length,
    answerAtLastReport: extractFinalContent(state),
    messages: [{ role: 'user', content: failureReport(state) }],
  }
}

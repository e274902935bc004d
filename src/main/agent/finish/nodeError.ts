import { FAILED_TEXT } from '../../../shared/agent/taskResult'
import type { AgentNode } from '../task/nodes'

/** Ends a task that failed with an error. The cause was already shown to the user. */
export const nodeError: AgentNode = async (state, { stream }) => {
  stream.emitError(FAILED_TEXT)
  stream.emitStatus('error')
  stream.emitComplete({ result: FAILED_TEXT, files: state.generatedFiles, tokenUsage: state.tokenUsage })
  return { finalResult: `任务失败：${FAILED_TEXT}`, status: 'error' }
}

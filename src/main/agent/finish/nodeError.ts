import { FAILED_TEXT } from '../../../shared/agent/taskResult'
import type { AgentNode } from '../task/nodes'

/** Ends a task whose work left an error. What it was is told before, in words of the user. */
export const nodeError: AgentNode = async (state, { stream }) => {
  stream.emitError(FAILED_TEXT)
  stream.emitStatus('error')
  stream.emitComplete({ result: FAILED_TEXT, files: state.generatedFiles, tokenUsage: state.tokenUsage })
  return { finalResult: `任务失败：${FAILED_TEXT}`, status: 'error' }
}

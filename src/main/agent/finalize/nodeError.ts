/*
 * Streams the error, the status and the completion in that order, then returns the same fixed text
 * as the final result.
 */
import { FAILED_TEXT } from '../../../shared/agent/requests'
import type { AgentNodes } from '../../engine/run/nodes'

/** Ends a task whose work left an error. */
export const nodeError: AgentNodes['handleError'] = async (state, stream) => {
  stream.emitError(FAILED_TEXT)
  stream.emitStatus('error')
  stream.emitComplete(FAILED_TEXT, state.generatedFiles, [], state.tokenUsage)
  return { finalResult: `任务失败：${FAILED_TEXT}`, status: 'error' }
}

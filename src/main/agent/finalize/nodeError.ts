import type { AgentNodes } from '../../engine/run/nodes'

const failed = '请求失败，请重试'

/** Ends a task whose work left an error. */
export const nodeError: AgentNodes['handleError'] = async (state, stream) => {
  stream.emitError(failed)
  stream.emitStatus('error')
  stream.emitComplete(failed, state.generatedFiles, [], state.tokenUsage)
  return { finalResult: `任务失败：${failed}`, status: 'error' }
}

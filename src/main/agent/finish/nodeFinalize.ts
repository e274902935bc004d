import type { AgentNode } from '../pipeline/nodes'
import { extractFinalContent } from '../task/state/dialog'
import { generatedFilesOf } from './generatedFilesOf'

/** Tells how the task ended, and lists what it made. */
export const nodeFinalize: AgentNode = async (state, { stream }) => {
  const files = generatedFilesOf(state.toolExecutions)
  const items = state.requirements.length > 0 ? state.requirements : state.plan
  const done = items.filter(({ status }) => status === 'done').length
  const isCompleted = done === items.length
  const verdict = isCompleted
    ? '✅ 任务完成'
    : done > 0
      ? `⚠️ 任务未完全完成：共 ${items.length} 项，已完成 ${done} 项，剩余 ${items.length - done} 项未完成`
      : `❌ 任务未完成：共 ${items.length} 项均未完成`
  const said = extractFinalContent({ ...state, finalResult: isCompleted ? '' : verdict })
  const result = isCompleted || said === verdict ? said : `${verdict}\n\n${said}`
  const status = isCompleted ? 'completed' : 'failed'
  for (const { path } of files) stream.emitOperation(`📄 ${path}`)
  stream.emitOperation(verdict)
  stream.emitStatus(status)
  stream.emitComplete(result, files, state.toolExecutions, state.tokenUsage)
  return { finalResult: result, generatedFiles: files, status }
}

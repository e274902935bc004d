import { memoryService } from '../memory/MemoryService'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import type { TaskToolRegistry } from '../toolset/registryView'
import type { AgentNode } from '../task/nodes'
import type { AgentState } from '../task/state/AgentState'
import { buildStepReview } from './buildStepReview'
import { reflectWithModel } from './reflectWithModel'

/** Stores lessons from a finished task for later ones. The model is asked only if something has failed. */
export const nodeReflect: AgentNode = async (state, { stream, llmProvider, signal, toolRegistry }) => {
  const { lessons, tokenUsage } = hadFailures(state, toolRegistry)
    ? await reflectWithModel(llmProvider, state, signal)
    : { lessons: [] }
  const { request, workspacePath } = state
  await memoryService.appendLessons(lessons, { userId: request.userId, workspacePath })
  if (lessons.length > 0) stream.emitOperation('📝 自我反思：发现可改进的经验教训')
  for (const { category, summary } of lessons) stream.emitOperation(`  - [${category}] ${summary}`)
  const review = buildStepReview(state)
  if (review.length > 0) stream.emitOperation('📋 步骤完成度复盘：')
  for (const line of review) stream.emitOperation(line)
  return { ...(tokenUsage && { tokenUsage }) }
}

function hadFailures({ toolExecutions: calls, gateResults }: AgentState, tools: TaskToolRegistry): boolean {
  return (
    calls.some((call, at) => isInstructive(call, tools) && !isFixedLater(call, calls.slice(at + 1))) ||
    Object.values(gateResults).some(({ ok, isOld }) => !ok && !isOld)
  )
}

/**
 * Whether a later task could learn from a failed call. That holds only for commands, because errors of reading and
 * editing tools already explain the cause.
 */
function isInstructive(call: ToolExecutionRecord, tools: TaskToolRegistry): boolean {
  const { name, args, success, isDeclined, refusedPath } = call
  if (success || isDeclined || refusedPath) return false
  return tools.getTool(name)?.effects(args, {}).canWriteAnything ?? false
}

/** Whether a failed call succeeded again after files were changed, as a test does after a fix. */
function isFixedLater({ name, args }: ToolExecutionRecord, later: ToolExecutionRecord[]): boolean {
  const at = later.findIndex(
    (call) => call.success && call.name === name && call.args.command === args.command,
  )
  return later.slice(0, Math.max(at, 0)).some(({ changedFiles = [] }) => changedFiles.length > 0)
}

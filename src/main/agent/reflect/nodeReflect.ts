import { memoryService } from '../memory/MemoryService'
import type { AgentNode } from '../task/nodes'
import type { AgentState } from '../task/state/AgentState'
import { buildStepReview } from './buildStepReview'
import { reflectWithModel } from './reflectWithModel'

/** Learns from a finished task, for later ones. Where all went well there is nothing to ask the model about. */
export const nodeReflect: AgentNode = async (state, { stream, llmProvider, signal }) => {
  const { lessons, tokenUsage } = hasStumbled(state)
    ? await reflectWithModel(llmProvider, state, signal)
    : { lessons: [] }
  await memoryService.appendLessons(lessons, state.workspacePath)
  if (lessons.length > 0) stream.emitOperation('📝 自我反思：发现可改进的经验教训')
  for (const { category, summary } of lessons) stream.emitOperation(`  - [${category}] ${summary}`)
  const review = buildStepReview(state)
  if (review.length > 0) stream.emitOperation('📋 步骤完成度复盘：')
  for (const line of review) stream.emitOperation(line)
  return { ...(tokenUsage && { tokenUsage }) }
}

function hasStumbled({ toolExecutions, gateResults }: AgentState): boolean {
  return (
    toolExecutions.some(({ success, isDeclined, refusedPath }) => !success && !isDeclined && !refusedPath) ||
    Object.values(gateResults).some(({ ok }) => !ok)
  )
}

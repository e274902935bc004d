import { CLOSING_TOOLS } from '../../tools/registry/toolNames'
import { memoryService } from '../memory/MemoryService'
import type { AgentNode } from '../task/nodes'
import { buildStepReview } from './buildStepReview'
import { collectHeuristicLessons } from './collectHeuristicLessons'
import { reflectWithModel } from './reflectWithModel'

/** Learns from a finished task, for later ones. */
export const nodeReflect: AgentNode = async (state, { stream, llmProvider, signal }) => {
  if (state.reflectionDone) return { reflectionDone: true }
  const lessons = collectHeuristicLessons(state)
  const work = state.toolExecutions.filter(({ name }) => !CLOSING_TOOLS.has(name))
  const isWorthThought =
    work.length >= 4 ||
    state.toolExecutions.some(({ success, isDeclined }) => !success && !isDeclined) ||
    Object.values(state.gateResults).some(({ ok }) => !ok)
  const thought = isWorthThought ? await reflectWithModel(llmProvider, state, signal) : undefined
  const known = new Set(lessons.map(({ summary }) => summary))
  lessons.push(...(thought?.lessons ?? []).filter(({ summary }) => !known.has(summary)))

  await memoryService.appendLessons(lessons, state.workspacePath)
  if (lessons.length > 0) stream.emitOperation('📝 自我反思：发现可改进的经验教训')
  for (const { category, summary } of lessons) stream.emitOperation(`  - [${category}] ${summary}`)
  const review = buildStepReview(state)
  if (review.length > 0) stream.emitOperation('📋 步骤完成度复盘：')
  for (const line of review) stream.emitOperation(line)
  return { reflectionDone: true, ...(thought?.tokenUsage && { tokenUsage: thought.tokenUsage }) }
}

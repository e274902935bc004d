import type { AgentState } from '../task/state/AgentState'
import { declarationOf } from '../outcome/declaration'
import { goalMemory } from './GoalMemory'
import { projectMemory } from './ProjectMemory'

/** Stores the folder of a finished task and its open goal. Errors are only logged and don't fail the task. */
export async function rememberTask(state: AgentState): Promise<void> {
  await Promise.all([
    rememberProject(state).catch((error: unknown) => console.warn('[ProjectMemory] 记录项目失败:', error)),
    rememberGoal(state).catch((error: unknown) => console.warn('[GoalMemory] 标记目标状态失败:', error)),
  ])
}

function rememberProject(state: AgentState): Promise<void> {
  const { request, workspacePath, toolExecutions, generatedFiles } = state
  const folders = toolExecutions.map(({ success, finalCwd }) => (success ? finalCwd : undefined))
  const files = generatedFiles.map(({ path }) => path)
  return projectMemory.record(request.userId, [...folders, ...files, workspacePath])
}

async function rememberGoal({ ending, ...state }: AgentState): Promise<void> {
  const { request, goal, conversationId, workspacePath, plan, toolExecutions } = state
  if (!conversationId) return
  // The user may give up a goal: then the model answers and calls the goal complete without having done anything.
  const isClosed = declarationOf(toolExecutions)?.kind === 'complete'
  if (ending?.kind === 'done' || (ending?.kind === 'answered' && isClosed))
    return goalMemory.finish(conversationId)
  if (ending?.kind === 'answered') return // answering a question doesn't change the open goal
  const lastError = ending?.kind === 'waiting' ? ending.need : ending?.reasons.join('；')
  const { userId = '' } = request
  await goalMemory.saveOpenGoal({ goal, conversationId, userId, workspacePath, plan, lastError })
}

import type { AgentState } from '../task/state/AgentState'
import { goalMemory } from './GoalMemory'
import { projectMemory } from './ProjectMemory'

/** Keeps where a task has worked and what it has left open. What goes wrong here is no failure of the task. */
export async function rememberTask(state: AgentState): Promise<void> {
  await Promise.all([
    rememberProject(state).catch((error: unknown) => console.warn('[ProjectMemory] 记录项目失败:', error)),
    rememberGoal(state).catch((error: unknown) => console.warn('[GoalMemory] 标记目标状态失败:', error)),
  ])
}

function rememberProject({ workspacePath, toolExecutions, generatedFiles }: AgentState): Promise<void> {
  const folders = toolExecutions.map(({ success, finalCwd }) => (success ? finalCwd : undefined))
  return projectMemory.record([...folders, ...generatedFiles.map(({ path }) => path), workspacePath])
}

async function rememberGoal({ ending, ...state }: AgentState): Promise<void> {
  const { goal, conversationId, workspacePath, plan } = state
  if (!conversationId || ending?.kind === 'answered') return // a question leaves an open goal as it is
  if (ending?.kind === 'done') return goalMemory.finish(conversationId)
  const lastError = ending?.kind === 'waiting' ? ending.need : ending?.reasons.join('；')
  await goalMemory.leaveOpen({ goal, conversationId, workspacePath, plan, lastError })
}

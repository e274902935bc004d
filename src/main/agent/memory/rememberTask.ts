import { goalMemory, goalOf } from './GoalMemory'
import { projectMemory } from './ProjectMemory'
import type { AgentState } from '../task/state/AgentState'

/** Keeps where a finished task has worked and how far it came. What goes wrong here is no failure of the task. */
export async function rememberTask(state: AgentState): Promise<void> {
  await Promise.all([
    rememberProject(state).catch((error: unknown) => console.warn('[ProjectMemory] 记录项目失败:', error)),
    rememberGoal(state).catch((error: unknown) => console.warn('[GoalMemory] 标记目标状态失败:', error)),
  ])
}

/** What was said in a deleted conversation goes from here, too. */
export async function forgetConversation(conversationId: string): Promise<void> {
  await Promise.all([goalMemory.forget(conversationId), projectMemory.forget(conversationId)])
}

async function rememberProject(state: AgentState): Promise<void> {
  const { goal, workspacePath, conversationId, toolExecutions, generatedFiles } = state
  const folders = toolExecutions.flatMap(({ success, finalCwd }) => (success && finalCwd ? [finalCwd] : []))
  const actualPaths = [...folders, ...generatedFiles.map(({ path }) => path)]
  await projectMemory.recordProject({ goal, workspacePath, conversationId, actualPaths })
}

async function rememberGoal(state: AgentState): Promise<void> {
  const { plan } = state
  const done = plan.filter(({ status }) => status === 'done').length
  if (plan.length === 0) return
  if (done === plan.length) return goalMemory.finishGoal(state, 'done', '任务已完成')
  if (plan.every(({ status }) => status === 'failed'))
    return goalMemory.finishGoal(state, 'failed', '所有步骤执行失败')
  await goalMemory.upsertActiveGoal({
    ...goalOf(state, plan),
    currentStepIndex: done,
    progressSummary: `本轮结束，已完成 ${done}/${plan.length} 步`,
    lastError: '存在未完成步骤，可继续要求 AI 补做',
  })
}

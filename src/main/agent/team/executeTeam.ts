import { FAILED_TEXT, type TeamResult } from '../../../shared/agent/requests'
import { failure, type Failure } from '../../../shared/result'
import { taskFileCache } from '../memory/taskFileCache'
import type { TeamRole } from './teamRoles'
import type { TaskRun } from '../run/TaskRun'
import { explainFailure } from '../task/failure'
import { TeamOrchestrator } from './TeamOrchestrator'

/** By conversation: what its latest team has come to, for the next one to build on. */
const lastTeamTaskSummaries = new Map<string, string>()

const getLastTeamTaskSummary = (conversationId = ''): string | undefined =>
  lastTeamTaskSummaries.get(conversationId)?.trim() || undefined

/** Runs a team, and tells the page how it ended. */
export async function executeTeam(
  run: TaskRun,
  roles: TeamRole[],
): Promise<{ success: true; data: TeamResult } | Failure> {
  if (roles.length === 0) return failure('未选择有效的团队角色')
  const { task, options } = run
  const { outcome, signal } = task
  const { conversationId = '' } = options
  const team = new TeamOrchestrator(run, getLastTeamTaskSummary(conversationId))
  task.pause = () => team.pause()
  task.resume = () => team.resume()
  try {
    const result = await team.execute(roles)
    if (signal.aborted) return failure('任务已取消')
    if (result === undefined) {
      outcome.report({ kind: 'error', cause: '❌ 团队任务失败：没有一个角色完成了工作' })
      return failure(FAILED_TEXT)
    }
    const { usage, mode } = team.budget
    const tokenUsage = usage.total > 0 ? usage : undefined
    outcome.report({ kind: 'completed', result, files: task.filesSoFar, tokenUsage })
    if (conversationId) {
      task.checkpoint.clear(conversationId)
      taskFileCache.release(conversationId)
      lastTeamTaskSummaries.set(conversationId, result)
    }
    return { success: true, data: { finalDecision: result, budgetDegraded: mode === 'readonly' } }
  } catch (error) {
    console.error('[team-orchestrator] 团队执行异常:', error)
    outcome.report({ kind: 'error', cause: explainFailure(error) })
    return failure(FAILED_TEXT)
  }
}

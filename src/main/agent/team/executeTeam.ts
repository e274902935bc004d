import { FAILED_TEXT, type TeamResult } from '../../../shared/agent/requests'
import { failure, type Failure } from '../../../shared/result'
import { rememberTeam } from '../memory/rememberTeam'
import { taskFileCache } from '../memory/taskFileCache'
import type { TaskRun } from '../task/TaskRun'
import type { TaskRunOptions } from '../task/TaskRunOptions'
import { explainFailure, reportOfFailure } from '../task/failure'
import { TeamOrchestrator } from './TeamOrchestrator'
import type { TeamRole } from './teamRoles'

/** What the conversation's latest team has come to, as long as it stands there. */
const getLastTeamTaskSummary = ({ metadata }: TaskRunOptions): string | undefined =>
  metadata?.conversationHistory?.findLast(({ isByTeam }) => isByTeam)?.result

/** Runs a team, and tells the page how it ended. */
export async function executeTeam(
  run: TaskRun,
  roles: TeamRole[],
): Promise<{ success: true; data: TeamResult } | Failure> {
  if (roles.length === 0) return failure('未选择有效的团队角色')
  const { task, goal, options } = run
  const { outcome, signal } = task
  const { workspacePath, conversationId = '' } = options
  const team = new TeamOrchestrator(run, getLastTeamTaskSummary(options))
  task.pause = () => team.pause()
  task.resume = () => team.resume()
  let result: string | undefined
  try {
    result = await team.execute(roles)
  } catch (error) {
    const { meta, ...report } = reportOfFailure(task.taskId, error)
    run.services.reportError({ ...report, scope: 'team-task-exception', meta: { ...meta, conversationId } })
    outcome.report({ kind: 'error', cause: explainFailure(error) })
    return failure(FAILED_TEXT)
  }
  if (signal.aborted) return failure('任务已取消')
  if (result === undefined) {
    outcome.report({ kind: 'error', cause: '❌ 团队任务失败：没有做出可用的成果' })
    return failure(FAILED_TEXT)
  }
  const { usage, mode } = team.budget
  const files = task.filesSoFar
  outcome.report({ kind: 'completed', result, files, tokenUsage: usage.total > 0 ? usage : undefined })
  task.checkpoint.clear(conversationId)
  taskFileCache.release(conversationId)
  await rememberTeam({ goal, workspacePath, conversationId, files })
  return { success: true, data: { finalDecision: result, budgetDegraded: mode === 'readonly' } }
}

import { hasSucceeded } from '../../../shared/agent/ending'
import { FAILED_TEXT, type TeamResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import { summarizeChanges } from '../finish/files/summarizeChanges'
import { rememberTeam } from '../memory/rememberTeam'
import type { TaskRun } from '../task/TaskRun'
import { explainFailure, reportOfFailure } from '../task/failure'
import { TeamOrchestrator } from './TeamOrchestrator'
import type { TeamRole } from './teamRoles'

/** Runs a team and reports its outcome to the page. */
export async function executeTeam(
  run: TaskRun,
  roles: readonly TeamRole[],
): Promise<{ success: true; data: TeamResult } | Failure> {
  const { task, workspacePath } = run
  const { outcome, signal, stream } = task
  const { userId, context } = task.request
  const { conversationId = '' } = context
  const beganAt = Date.now()
  const team = new TeamOrchestrator(run, roles)
  task.pause = () => team.pause()
  task.resume = () => team.resume()
  try {
    await team.execute()
  } catch (error) {
    const { meta, ...report } = reportOfFailure(task.taskId, error)
    run.services.reportError({ ...report, scope: 'team-task-exception', meta: { ...meta, conversationId } })
    outcome.report({ kind: 'error', cause: explainFailure(error) })
    return failure(FAILED_TEXT)
  }
  if (signal.aborted) return failure('任务已取消')
  if (team.hasCrashed) {
    outcome.report({ kind: 'error' })
    return failure(FAILED_TEXT)
  }
  const { ending, conclusions: result, tokenUsage } = team
  // After a reply, the results of the earlier calls were already reported.
  const latest = context.reply ? team.calls.filter(({ timestamp }) => timestamp >= beganAt) : team.calls
  const { files, hasChangedNothing } = await summarizeChanges(latest)
  const isOver = hasSucceeded(ending)
  if (ending.kind === 'unfinished') stream.emitOperation(`❌ ${ending.reasons.join('；')}`)
  if (ending.kind === 'answered') for (const doubt of ending.doubts ?? []) stream.emitOperation(`⚠️ ${doubt}`)
  outcome.report({ kind: 'ended', ending, result, files, tokenUsage, hasChangedNothing })
  if (isOver) await rememberTeam({ userId, workspacePath, conversationId, files })
  return { success: true, data: { success: isOver, result, isByTeam: true } }
}

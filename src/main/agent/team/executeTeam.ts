/*
 * Turns the run of a team into one reported outcome and one return value. The orchestrator runs
 * the roles; afterwards the end is sorted into exception, stop, failure of all roles or a judged
 * ending, in this order.
 */
import { hasSucceeded } from '../../../shared/agent/ending'
import { FAILED_TEXT, type TeamResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import { summarizeChanges } from '../finish/files/summarizeChanges'
import type { TaskRun } from '../task/TaskRun'
import { explainFailure, reportOfFailure } from '../task/failure'
import { TeamOrchestrator } from './TeamOrchestrator'
import type { TeamRole } from './teamRoles'

/** Runs a team and reports its outcome to the page. */
export async function executeTeam(
  run: TaskRun,
  roles: readonly TeamRole[],
): Promise<{ success: true; data: TeamResult } | Failure> {
  const { task } = run
  const { outcome, signal, conversationId } = task
  const beganAt = Date.now()
  const team = new TeamOrchestrator(run, roles)
  // The task's pause and resume act on the orchestrator, so a pause takes effect between two
  // roles.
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
  // Must come before the check for a crash: after a stop during the first role no result is
  // stored, and `every` on an empty list would report a failure.
  if (signal.aborted) return failure('任务已取消')
  if (team.hasCrashed) {
    outcome.report({ kind: 'error' })
    return failure(FAILED_TEXT)
  }
  const { ending, conclusions: result, tokenUsage } = team
  // After a reply, the results of the earlier calls were already reported.
  const latest = task.request.context.reply
    ? team.calls.filter(({ timestamp }) => timestamp >= beganAt)
    : team.calls
  const { files, hasChangedNothing } = await summarizeChanges(latest)
  const isOver = hasSucceeded(ending)
  outcome.report({ kind: 'ended', ending, result, files, tokenUsage, hasChangedNothing })
  // The outer `success` says that the team ran, the inner one whether its work succeeded.
  return { success: true, data: { success: isOver, result, isByTeam: true } }
}

import type { TeamResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import type { TaskRun } from '../task/TaskRun'
import { executeTeam } from '../team/executeTeam'
import { isTeamWork } from '../team/isTeamWork'
import { resolveTeamRoles } from '../team/teamRoles'
import { inSlot } from '../run/executeTask'
import { asRefusal, runSingleAgent } from './runAgent'

type Answer = { success: true; data: TeamResult } | Failure

/** Carries out a request with a team of roles. */
export async function runTeam(run: TaskRun): Promise<Answer | (Failure & { slotRefused?: true })> {
  const { roleIds = [], customRoles, mayBeAlone } = run.task.request
  const roles = resolveTeamRoles(roleIds, customRoles)
  if (roles.length === 0) return failure('未选择有效的团队角色')
  const work = async (): Promise<Answer> => {
    if (!mayBeAlone || (await isTeamWork(run, roles))) return executeTeam(run, roles)
    const answer = await runSingleAgent(run)
    if (!answer.success) return answer
    const { success, result } = answer.data
    return { success: true, data: { success, result, isByTeam: false } }
  }
  return inSlot(run, work).catch(asRefusal) // all roles share one slot, so that no other task can take it in between
}

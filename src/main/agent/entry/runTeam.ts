import type { TeamResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import type { TaskRun } from '../task/TaskRun'
import { executeTeam } from '../team/executeTeam'
import { isTeamWork } from '../team/isTeamWork'
import { resolveTeamRoles } from '../team/teamRoles'
import { inSlot } from '../run/executeTask'
import { asRefusal, workAlone } from './runAgent'

type Answer = { success: true; data: TeamResult } | Failure

/** Has the roles that a request names carry it out together. */
export async function runTeam(run: TaskRun): Promise<Answer | (Failure & { slotRefused?: true })> {
  const { roleIds = [], customRoles, mayBeAlone } = run.task.request
  const roles = resolveTeamRoles(roleIds, customRoles)
  if (roles.length === 0) return failure('未选择有效的团队角色')
  const work = async (): Promise<Answer> => {
    if (!mayBeAlone || (await isTeamWork(run, roles))) return executeTeam(run, roles)
    const answer = await workAlone(run)
    if (!answer.success) return answer
    const { success, result } = answer.data
    return { success: true, data: { success, result, isByTeam: false } }
  }
  return inSlot(run, work).catch(asRefusal) // one slot for all roles, or another task could take it in between
}

import type { TeamResult } from '../../../shared/agent/requests'
import { failure, type Failure } from '../../../shared/result'
import type { TaskRun } from '../task/TaskRun'
import { executeTeam } from '../team/executeTeam'
import { isTeamWork } from '../team/isTeamWork'
import { resolveTeamRoles } from '../team/teamRoles'
import type { AcceptedRequest } from './executeRequest'
import { runAgent } from './runAgent'

/** Has the roles that a request names carry it out together. */
export async function runTeam(
  run: TaskRun,
  { roleIds, customRoles, mayBeAlone }: AcceptedRequest,
): Promise<{ success: true; data: TeamResult } | Failure> {
  const roles = resolveTeamRoles(roleIds, customRoles)
  if (roles.length === 0) return failure('未选择有效的团队角色')
  if (!mayBeAlone || (await isTeamWork(run, roles))) return executeTeam(run, roles)
  const answer = await runAgent(run)
  if (!answer.success) return answer
  const { success, result } = answer.data
  return { success: true, data: { success, result, isByTeam: false } }
}

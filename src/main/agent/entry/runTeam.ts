/*
 * Runs a request with several roles inside one slot. The roles are resolved before a slot is
 * requested, so a request without a valid role fails without taking one. If `onlyNeeded` narrows
 * the roles down to none, a single agent does the work, and its answer is reshaped into a team
 * result.
 */
import type { TeamResult } from '../../../shared/agent/taskResult'
import { failure, type Failure } from '../../../shared/result'
import type { TaskRun } from '../task/TaskRun'
import { executeTeam } from '../team/executeTeam'
import { labelOf } from '../team/rolePrompt'
import { rolesForGoal } from '../team/rolesForGoal'
import { resolveTeamRoles } from '../team/teamRoles'
import { inSlot } from '../run/executeTask'
import { asRefusal, runSingleAgent } from './runAgent'

type Answer = { success: true; data: TeamResult } | Failure

/** Carries out a request with a team of roles. */
export async function runTeam(run: TaskRun): Promise<Answer | (Failure & { slotRefused?: true })> {
  const { request, stream } = run.task
  const { roleIds = [], customRoles, onlyNeeded } = request
  const roles = resolveTeamRoles(roleIds, customRoles)
  if (roles.length === 0) return failure('未选择有效的团队角色')
  const work = async (): Promise<Answer> => {
    const needed = onlyNeeded ? await rolesForGoal(run, roles) : roles
    if (needed.length > 0) {
      // Compares by identity, so `rolesForGoal` has to return the objects from `roles`; copies
      // would be reported as idle.
      const idle = roles.filter((role) => !needed.includes(role))
      if (idle.length > 0)
        stream.emitOperation(
          `🎯 按任务类型精简参与角色：${needed.map(labelOf).join(' ')}（这次没有事要做：${idle.map(labelOf).join(' ')}）`,
        )
      return executeTeam(run, needed)
    }
    // The slot is already held here, and `runAgent` would request a second one.
    const answer = await runSingleAgent(run)
    if (!answer.success) return answer
    const { success, result } = answer.data
    return { success: true, data: { success, result, isByTeam: false } }
  }
  return inSlot(run, work).catch(asRefusal) // all roles share one slot, so that no other task can take it in between
}

import type { TaskRequest } from '../../../../shared/agent/requests'
import { useTeamRunSettings } from './teamRunSettings'

/** Has these roles carry out a request, one after another. */
export const asTeam = (roleIds: readonly string[]) => async (request: TaskRequest) => {
  const { customRoles } = useTeamRunSettings.getState()
  const answer = await hostApi.agent.teamExecute({ ...request, roleIds, customRoles })
  if (!answer.success) return answer
  return { success: true as const, data: { success: true, result: answer.data.finalDecision } }
}

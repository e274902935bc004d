import type { TaskRequest } from '../../../../shared/agent/taskRequest'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { useTeamRunSettings } from './teamRunSettings'

/** Whose work a goal is. */
export interface TeamChoice {
  roleIds: readonly string[]
  /** The team stands for the folder, not for this goal: what is no work for it is left to a single agent. */
  mayBeAlone?: boolean
}

/** Has these roles carry out a request, one after another. */
export const asTeam = (team: TeamChoice) => async (request: TaskRequest) => {
  const { customRoles } = useTeamRunSettings.getState()
  const answer = await hostApi.agent.teamExecute({ ...request, ...team, customRoles })
  if (!answer.success) return answer
  if (!answer.data.isByTeam)
    useTaskStore.getState().changeTask(request.taskId, (task) => ({ ...task, roleIds: undefined }))
  return answer
}

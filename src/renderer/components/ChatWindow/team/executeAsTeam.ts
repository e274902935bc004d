import type { TaskRequest } from '../../../../shared/agent/taskRequest'
import { useTaskStore } from '../../../stores/tasks/useTaskStore'
import { useTeamRunSettings } from './teamRunSettings'

/** The team for a task. */
export interface TeamChoice {
  roleIds: readonly string[]
  /** The team is the folder's default: only those roles work that have something to do. */
  onlyNeeded?: boolean
}

/** Returns a function that sends a task request to these roles, which work one after another. */
export const executeAsTeam = (team: TeamChoice) => async (request: TaskRequest) => {
  const { customRoles } = useTeamRunSettings.getState()
  const answer = await hostApi.agent.teamExecute({ ...request, ...team, customRoles })
  if (!answer.success) return answer
  if (!answer.data.isByTeam)
    useTaskStore.getState().changeTask(request.taskId, (task) => ({ ...task, roleIds: undefined }))
  return answer
}

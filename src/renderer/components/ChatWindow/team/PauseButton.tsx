import { useTask, useTaskStore } from '../../../stores/tasks/useTaskStore'
import { IconButton } from '../../controls/buttons/Button'
import { showToast } from '../../controls/overlays/Toast'
import { useTeamRunSettings } from './teamRunSettings'

/** Pauses a running team before its next role. Single agents can't be paused. */
export function PauseButton({ taskId }: { taskId: string }) {
  const mayPause = useTeamRunSettings(({ allowPause }) => allowPause)
  const task = useTask(taskId)
  // Questions are left to a single agent, also when a team is chosen.
  const isByTeam = task?.steps.some(({ metadata }) => metadata.role)
  if (!mayPause || !task || !isByTeam) return null
  const hold = async (isHeld: boolean) => {
    const { teamPause, teamResume } = hostApi.agent
    const { success } = await (isHeld ? teamPause : teamResume)(taskId)
    if (!success) return
    useTaskStore.getState().changeTask(taskId, (task) => ({ ...task, isHeld }))
    if (isHeld) showToast('当前角色完成后暂停')
  }
  return task.isHeld ? (
    <IconButton icon="Play" label="继续任务" className="composer-hold" onClick={() => hold(false)} />
  ) : (
    <IconButton
      icon="Pause"
      label="暂停：当前角色完成后，下一个角色先不开始"
      className="composer-hold"
      onClick={() => hold(true)}
    />
  )
}

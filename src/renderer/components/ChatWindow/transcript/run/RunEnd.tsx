import { folderOf, isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { UnfinishedTask } from '../../resuming/UnfinishedTask'
import { FileChangesPanel } from '../files/FileChangesPanel'
import { RunFiles } from '../files/RunFiles'

/** The foot of a task: what it is doing, and afterwards what came of it. */
export function RunEnd({ taskId, isLast }: { taskId: string; isLast: boolean }) {
  const task = useTaskStore(({ tasks }) => tasks.find(({ id }) => id === taskId))
  if (!task) return null
  if (!isOver(task)) return <Activity task={task} />
  return (
    <>
      <FileChangesPanel taskId={taskId} />
      <RunFiles files={task.files ?? []} folder={folderOf(task)} />
      {task.status !== 'completed' && <UnfinishedTask task={task} isLast={isLast} />}
    </>
  )
}

/** That it goes on is told at the head; here is where the next will stand. */
function Activity({ task: { prompts = [], approvals = [] } }: { task: AgentTask }) {
  if (prompts.length + approvals.length > 0) return null
  return (
    <div className="run-activity">
      <i />
    </div>
  )
}

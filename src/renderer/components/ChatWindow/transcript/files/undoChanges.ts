import type { UndoAnswer } from '../../../../../shared/hostApi/agent'
import { failure } from '../../../../../shared/result'
import { resolveFileChange, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

export interface OpenChange {
  taskId: string
  change: TaskFileChange
}

/** Takes changes of one or several tasks back as one, and notes in each task what went back. */
export async function undoChanges(changes: readonly OpenChange[], mayReplace = false): Promise<UndoAnswer> {
  const wanted = changes.map(({ change: { filePath, backupId } }) => ({ filePath, backupId }))
  const answer = await hostApi.agent.undoChanges(wanted, mayReplace).catch(failure)
  if (!answer.success) return answer
  const undone = new Set(answer.undone)
  for (const taskId of new Set(changes.map(({ taskId }) => taskId))) {
    const own = changes.filter((each) => each.taskId === taskId && undone.has(each.change.backupId))
    useTaskStore
      .getState()
      .changeTask(taskId, (task) => resolveFileChange(task, ...own.map(({ change }) => change)))
  }
  return answer
}

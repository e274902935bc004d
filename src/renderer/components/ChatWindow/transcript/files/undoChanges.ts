import { failure } from '../../../../../shared/result'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { resolveFileChange, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

export interface OpenChange {
  taskId: string
  change: TaskFileChange
}

export interface UndoOutcome {
  /** The files that still are as the changes have left them. */
  left: { path: string; error: string; changedSince?: true }[]
  /** Where all lies that was replaced or removed. */
  kept?: string
  /** The commit that still holds what was undone. */
  commit?: string
}

/** Takes changes of one or several tasks back as one, and notes in each task what went back. */
export async function undoChanges(changes: readonly OpenChange[], mayReplace = false): Promise<UndoOutcome> {
  const wanted = changes.map(({ change: { filePath, backupId } }) => ({ filePath, backupId }))
  const answer = await hostApi.agent.undoChanges(wanted, mayReplace).catch(failure)
  if (!answer.success) return { left: wanted.map(({ filePath: path }) => ({ path, error: answer.error })) }
  const undone = new Set(answer.undone)
  for (const taskId of new Set(changes.map(({ taskId }) => taskId))) {
    const own = changes.filter((each) => each.taskId === taskId && undone.has(each.change.backupId))
    useTaskStore
      .getState()
      .changeTask(taskId, (task) => resolveFileChange(task, ...own.map(({ change }) => change)))
  }
  const reasons = new Map(answer.left.map(({ backupId, ...reason }) => [backupId, reason]))
  const left = wanted.flatMap(({ filePath: path, backupId }) => {
    const reason = reasons.get(backupId)
    return reason ? { path, ...reason } : []
  })
  return { left, kept: answer.kept, commit: answer.commit }
}

const MOST_NAMES = 3

/** What the user is told of files that could not be undone; undefined when there are none. */
export function problemOf({ left }: UndoOutcome): string | undefined {
  const [first] = left
  if (!first) return undefined
  const paths = [...new Set(left.map(({ path }) => path))]
  const more = paths.length > MOST_NAMES ? ` 等 ${paths.length} 个文件` : ''
  return `没能撤销 ${paths.slice(0, MOST_NAMES).map(fileNameOf).join('、')}${more}：${first.error}`
}

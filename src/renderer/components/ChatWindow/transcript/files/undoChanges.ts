import { failure } from '../../../../../shared/result'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { resolveFileChange, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'

export interface OpenChange {
  taskId: string
  change: TaskFileChange
}

export interface UndoOutcome {
  /** Files that could not be undone. */
  left: { path: string; error: string; changedSince?: true }[]
  /** Where replaced or removed content was saved. */
  kept?: string
  /** A commit that still contains the undone changes. */
  commit?: string
}

/** Undoes changes of one or several tasks together, and marks them as undone in their tasks. */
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

const MAX_NAMES = 3

/** Returns a message about files that could not be undone, or undefined if there are none. */
export function problemOf({ left }: UndoOutcome): string | undefined {
  const [first] = left
  if (!first) return undefined
  const paths = [...new Set(left.map(({ path }) => path))]
  const more = paths.length > MAX_NAMES ? ` 等 ${paths.length} 个文件` : ''
  return `没能撤销 ${paths.slice(0, MAX_NAMES).map(fileNameOf).join('、')}${more}：${first.error}`
}

import { failure } from '../../../../../shared/result'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { reopenFileChanges, resolveFileChange, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import type { UndoneFile } from '../../../../stores/conversations/withdrawnParts'

export interface OpenChange {
  taskId: string
  change: TaskFileChange
}

export interface UndoOutcome {
  undone: UndoneFile[]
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
  if (!answer.success)
    return { undone: [], left: wanted.map(({ filePath: path }) => ({ path, error: answer.error })) }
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
  const files = changes.flatMap(({ taskId, change: { filePath: path, backupId } }) =>
    undone.has(backupId) ? { taskId, path, backupId } : [],
  )
  return { undone: files, left, kept: answer.kept, commit: answer.commit }
}

/** Makes undone changes again, and marks them in their tasks. Returns a message about those that could not be made. */
export async function redoChanges(changes: readonly UndoneFile[]): Promise<string | undefined> {
  const answer = await hostApi.agent.redoChanges(changes.map(({ backupId }) => backupId)).catch(failure)
  if (!answer.success) return answer.error
  const redone = new Set(answer.undone)
  const taskIds = [...new Set(changes.map(({ taskId }) => taskId))]
  const { loadTasks, changeTask } = useTaskStore.getState()
  await loadTasks(taskIds)
  for (const taskId of taskIds) changeTask(taskId, (task) => reopenFileChanges(task, redone))
  const left = changes.filter(({ backupId }) => !redone.has(backupId))
  const reason = answer.left[0]?.error
  return left.length > 0 ? `没能恢复 ${namesOf(left)}：${reason}` : undefined
}

const MAX_NAMES = 3

/** Returns a message about files that could not be undone, or undefined if there are none. */
export function problemOf({ left }: UndoOutcome): string | undefined {
  const [first] = left
  if (!first) return undefined
  return `没能撤销 ${namesOf(left)}：${first.error}`
}

/** Returns the names of the first files, and the number of all. */
export function namesOf(files: readonly { path: string }[]): string {
  const paths = [...new Set(files.map(({ path }) => path))]
  const more = paths.length > MAX_NAMES ? ` 等 ${paths.length} 个文件` : ''
  return `${paths.slice(0, MAX_NAMES).map(fileNameOf).join('、')}${more}`
}

import { undoLimitMs } from '../../../../../shared/agent/undoLimitMs'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { askIfSure } from '../../../controls/overlays/ask'
import { showToast } from '../../../controls/overlays/Toast'

/** Smaller sizes aren't shown. */
const MIN_SHOWN = 10_000_000

/** Shows how much disk space the backups of deleted files take, and lets the user delete them. */
export function DeletedFileBackups({
  taskId,
  changes,
}: {
  taskId: string
  changes: readonly TaskFileChange[]
}) {
  const held = changes.filter(({ resolved, backupId, heldBytes }) => !resolved && backupId && heldBytes)
  const bytes = held.reduce((sum, { heldBytes = 0 }) => sum + heldBytes, 0)
  if (bytes < MIN_SHOWN) return null
  // A backup's id starts with the time of the change.
  const until = new Date(Number.parseInt(held[0]!.backupId) + undoLimitMs)
  const release = async () => {
    const message = `${held.length} 个文件的副本会立即删除，之后不能再撤销。`
    if (!(await askIfSure('彻底删除？', '彻底删除', message))) return
    const answer = await hostApi.agent.releaseChanges(held.map(({ backupId }) => backupId))
    if (!answer.success) return showToast(answer.error)
    const gone = new Set(held)
    useTaskStore.getState().changeTask(taskId, (task) => ({
      ...task,
      shape: task.shape + 1,
      fileChanges: task.fileChanges?.map((change) =>
        gone.has(change) ? { ...change, backupId: '' } : change,
      ),
    }))
  }
  return (
    <p className="file-note">
      为了能撤销，副本还占 {Math.round(bytes / 1_000_000)} MB，保留到 {until.toLocaleDateString('zh-CN')}
      <Button kind="quiet" onClick={release}>
        彻底删除
      </Button>
    </p>
  )
}

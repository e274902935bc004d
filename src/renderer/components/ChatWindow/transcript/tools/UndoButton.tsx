import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Button } from '../../../controls/buttons/Button'
import { UndoResult } from '../files/UndoResult'
import { useUndo } from '../files/useUndo'

/** Undoes the newest change of a file. If the file was changed again since, the button asks for confirmation. */
export function UndoButton({ taskId, change }: { taskId: string; change: TaskFileChange }) {
  const attempt = useUndo(taskId, [change])
  const isNewest = useTaskStore(({ tasks }) => newestChangeOf(change.filePath, tasks) === change)
  if (change.resolved)
    return (
      <>
        <span className="change-undone">已撤销</span>
        <UndoResult {...attempt} />
      </>
    )
  if (!change.backupId) return <span className="change-undone">无法撤销</span>
  if (!isNewest) return null
  return (
    <>
      <UndoResult {...attempt} />
      {!attempt.mayReplace && (
        <Button
          kind="quiet"
          title="恢复这次修改之前的内容"
          disabled={attempt.isUndoing}
          onClick={() => attempt.undo()}
        >
          撤销
        </Button>
      )}
    </>
  )
}

function newestChangeOf(
  path: string,
  tasks: { fileChanges?: TaskFileChange[] }[],
): TaskFileChange | undefined {
  for (const { fileChanges } of tasks) {
    const change = fileChanges?.findLast(({ filePath, resolved }) => filePath === path && !resolved)
    if (change) return change
  }
  return undefined
}
